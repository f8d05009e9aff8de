# Ends units, and whatever else listens on their ports. Arguments: how many ports, the ports, the units' names.
_twk_count=$1
shift
_twk_ports=
while [ "$_twk_count" -gt 0 ]; do
  _twk_ports="$_twk_ports $1"
  _twk_count=$((_twk_count - 1))
  shift
done

_twk_alive() {
  for _twk_name; do _twk_members "$_twk_name"; done
}
_twk_end() {
  _twk_signal=$1
  shift
  for _twk_name; do
    [ -n "$(_twk_members "$_twk_name")" ] || continue
    _twk_read_launch "$_twk_name" && kill -s "$_twk_signal" -- "-$_twk_pid" 2>/dev/null
  done
}

for _twk_name; do
  [ -d "$_twk_apps/$_twk_name" ] || continue
  : >"$_twk_apps/$_twk_name/stopped"
  rm -f "$_twk_environments/$_twk_name.env"
done
_twk_end TERM "$@"
if ! _twk_until_none 15 _twk_alive "$@"; then
  _twk_end KILL "$@"
  _twk_until_none 10 _twk_alive "$@"
fi
# A process that left its unit may still have the port.
for _twk_port in $_twk_ports; do _twk_free_port "$_twk_port"; done
exit 0
