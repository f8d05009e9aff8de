# Starts a unit's supervisor. Arguments: its script, then its own arguments, the first of which is the unit's name. The
# unit's environment comes on the input, and gets to no disk.
_twk_supervisor=$1
shift
_twk_name=$1
_twk_unit=$_twk_apps/$_twk_name
_twk_environment=$_twk_environments/$_twk_name.env
_twk_fail() {
  rm -f "$_twk_environment"
  exit "$1"
}

umask 077
_twk_enter "$_twk_unit" || exit 10
[ -z "$(_twk_members "$_twk_name")" ] || exit 4
grep -q '^[^ ]* /dev/shm tmpfs ' /proc/mounts || exit 11
_twk_enter "$_twk_environments" || exit 12
rm -f "$_twk_environment"
set -C
cat >"$_twk_environment" || _twk_fail 13
set +C

_twk_now=$(date +%s)
_twk_launch=$_twk_now-$$
cd -P "$_twk_unit" &&
  rm -f pid exit stopped phase launch setup-done batch &&
  : >log && : >log.1 && echo "$_twk_now" >started && echo "$_twk_launch" >launch || _twk_fail 10

TARN_APP_LAUNCH=$_twk_launch setsid sh -c "$_twk_supervisor" tarn-app "$@" </dev/null >>log 2>&1 &
_twk_rounds=250
while [ ! -s pid ]; do
  if [ "$_twk_rounds" -eq 0 ]; then
    kill -s KILL $!
    _twk_fail 14
  fi
  _twk_rounds=$((_twk_rounds - 1))
  sleep 0.02
done

# The rotation carries no tag: if it were a process of the unit, no unit would ever end.
_twk_goes_on() {
  _twk_read_launch "$_twk_name" && [ "$_twk_tag" = "$_twk_launch" ] || return
  kill -0 "$_twk_pid" || [ -n "$(_twk_members "$_twk_name")" ]
}
(
  # Redirected in any other way, the shell would keep the streams whose end Docker waits for.
  exec </dev/null >/dev/null 2>&1
  _twk_rotate_while _twk_goes_on
) &
