# _twk_capture <file> <command...>: runs the command and gives its exit code. The file gets what it prints, too.
_twk_capture() {
  _twk_file=$1
  _twk_pipe=$1.pipe.$$
  shift
  rm -f "$_twk_file.1" "$_twk_file".pipe.*
  : >"$_twk_file"
  mkfifo "$_twk_pipe"
  # It goes on for as long as a program that the setup left behind may print. Untagged, it does not count as one itself.
  env -u TARN_APP_LAUNCH -u TARN_SETUP_TARGET sh -c '
    while [ -e "$2" ]; do
      sleep 5
      [ "$(wc -c <"$1")" -le 1048576 ] || { tail -c 1048576 "$1" >"$1.1" && : >"$1"; }
    done >/dev/null 2>&1 &
    tee -a "$1" <"$2"
    rm -f "$2"
  ' sh "$_twk_file" "$_twk_pipe" &
  _twk_begun=$(date +%s)
  "$@" >"$_twk_pipe" 2>&1
  _twk_code=$?
  for _twk_round in 1 2 3 4 5 6 7 8 9 10 11 12 13 14 15 16 17 18 19 20; do
    [ -e "$_twk_pipe" ] || break
    sleep 0.1
  done
  # A setup that was cut short has not said how it ended.
  if ! grep -q '^@@TWK_SETUP_END ' "$_twk_file"; then
    _twk_end=$(date +%s)
    printf '\n@@TWK_SETUP_END %s000 %s %s000\n' "$_twk_end" "$_twk_code" $((_twk_end - _twk_begun)) | tee -a "$_twk_file"
  fi
  return "$_twk_code"
}
