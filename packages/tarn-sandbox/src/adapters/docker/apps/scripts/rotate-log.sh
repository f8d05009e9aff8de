# Moves the log of this folder aside whenever it has grown large, for as long as the command succeeds.
_twk_rotate_while() {
  while sleep 5 && "$@"; do
    [ "$(wc -c <log)" -le 1048576 ] || { cp log log.1 && : >log; }
  done
}
