# Ends the apps that run and are none of the arguments, and forgets them: declared again they are new.
_twk_declared=" $* "
_twk_others() {
  for _twk_folder in "$_twk_apps"/*/; do
    _twk_name=$(basename "$_twk_folder")
    case $_twk_declared in
      *" $_twk_name "*) ;;
      *) [ -z "$(_twk_members "$_twk_name")" ] || echo "$_twk_name" ;;
    esac
  done
}
_twk_ending=$(_twk_others)
for _twk_signal in TERM KILL; do
  for _twk_name in $_twk_ending; do
    _twk_read_launch "$_twk_name" && kill -s "$_twk_signal" -- "-$_twk_pid" 2>/dev/null
  done
  if _twk_until_none 25 _twk_others; then
    for _twk_name in $_twk_ending; do rm -rf "$_twk_apps/$_twk_name" "$_twk_environments/$_twk_name.env"; done
    exit 0
  fi
done
exit 1
