# Moves the end of this folder's log aside whenever it has grown large, for as long as the command succeeds.
_twk_rotate_while() {
  _twk_pause=2
  while sleep "$_twk_pause" && "$@"; do
    _twk_pause=2
    [ "$(wc -c <log)" -le 1048576 ] || {
      tail -c 1048576 log >log.1 && : >log
      # An app that writes without pause could fill the disk until the next look.
      _twk_pause=0.1
    }
  done
}
