# Ends every process of the install that carries the tag of the first argument. Ends with 1 when one remains.
running() {
  for environment in /proc/[0-9]*/environ; do
    pid=${environment#/proc/}
    pid=${pid%/environ}
    [ "$pid" != $$ ] || continue
    if tr '\0' '\n' <"$environment" 2>/dev/null | grep -qxF "TARN_TOOLS_INSTALL=$1"; then echo "$pid"; fi
  done
}
ended() {
  for _ in 1 2 3 4 5 6 7 8 9 10 11 12 13 14 15 16 17 18 19 20 21 22 23 24 25; do
    [ -n "$(running "$1")" ] || return 0
    sleep 0.2
  done
  [ -z "$(running "$1")" ]
}
found=$(running "$1")
[ -z "$found" ] || kill -TERM $found 2>/dev/null
if ! ended "$1"; then
  kill -KILL $(running "$1") 2>/dev/null
  ended "$1" || exit 1
fi
rm -f /opt/tarn/l1-tools.spec
