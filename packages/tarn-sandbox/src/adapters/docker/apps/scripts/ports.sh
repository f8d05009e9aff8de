_twk_listeners() {
  ss -Hltnp "sport = :$1" 2>/dev/null | grep -o 'pid=[0-9]*' | cut -d = -f 2 | sort -u
}

# Ends whatever listens on the port, with the processes of its group, but not those of the caller's own.
_twk_free_port() {
  _twk_read_group $$
  _twk_own=$_twk_group
  for _twk_signal in TERM KILL; do
    for _twk_listener in $(_twk_listeners "$1"); do
      _twk_read_group "$_twk_listener"
      # To a signal, group 0 is the caller's own, and 1 is every process there is.
      if [ "${_twk_group:-0}" -gt 1 ] && [ "$_twk_group" != "$_twk_own" ]; then
        kill -s "$_twk_signal" -- "-$_twk_group" 2>/dev/null
      fi
      kill -s "$_twk_signal" "$_twk_listener" 2>/dev/null
    done
    _twk_until_none 15 _twk_listeners "$1" && return
  done
}
