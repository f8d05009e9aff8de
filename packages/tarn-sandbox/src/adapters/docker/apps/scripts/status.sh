# Tells how the named units stand, which repositories are set up, and which ports something listens on.
_twk_processes=
for _twk_name; do
  _twk_known=0 _twk_alive=0 _twk_started=- _twk_stopped=0 _twk_exits=- _twk_phase=- _twk_passed=0
  if cd "$_twk_apps/$_twk_name" 2>/dev/null; then
    _twk_known=1
    for _twk_member in $(_twk_members "$_twk_name"); do
      _twk_alive=1
      _twk_processes="$_twk_processes $_twk_member $_twk_name"
    done
    [ ! -s started ] || read -r _twk_started <started
    [ ! -e stopped ] || _twk_stopped=1
    [ ! -s exit ] || _twk_exits=$(tr '\n' , <exit)
    [ ! -s phase ] || read -r _twk_phase <phase
    [ ! -e setup-ok ] || _twk_passed=1
  fi
  printf 'A\t%s\t%s\t%s\t%s\t%s\t%s\t%s\t%s\n' "$_twk_name" "$_twk_known" "$_twk_alive" "$_twk_started" \
    "$_twk_stopped" "$_twk_exits" "$_twk_phase" "$_twk_passed"
done

_twk_passed=0
[ ! -e "$_twk_apps/.repo/setup-ok" ] || _twk_passed=1
printf 'R\t.\t%s\n' "$_twk_passed"
for _twk_found in "$_twk_apps"/.repo@*/setup-ok; do
  [ -e "$_twk_found" ] || continue
  _twk_found=${_twk_found%/setup-ok}
  printf 'R\t%s\t1\n' "${_twk_found##*/.repo@}"
done

# Of an open connection it is the other end's address that tells whether it comes from outside.
cat /proc/net/tcp /proc/net/tcp6 2>/dev/null |
  awk '{ split($2, own, ":"); split($3, other, ":") } $4 == "0A" { print "L", own[1], own[2] } $4 == "01" { print "C", other[1], own[2] }' |
  while read -r _twk_kind _twk_address _twk_port; do
    case $_twk_address in
      ??????7F | 0000000000000000FFFF0000??????7F | 00000000000000000000000001000000) _twk_loopback=1 ;;
      *) _twk_loopback=0 ;;
    esac
    printf '%s\t%s\t%s\n' "$_twk_kind" $((0x$_twk_port)) "$_twk_loopback"
  done

# Which unit listens on which port.
[ -z "$_twk_processes" ] || ss -Hltnp 2>/dev/null | awk -v processes="$_twk_processes" '
  BEGIN {
    count = split(processes, words, " ")
    for (i = 1; i < count; i += 2) units[words[i]] = words[i + 1]
  }
  {
    port = $4
    sub(/.*:/, "", port)
    while (match($0, /pid=[0-9]+/)) {
      process = substr($0, RSTART + 4, RLENGTH - 4)
      if (process in units) printf "P\t%s\t%s\n", units[process], port
      $0 = substr($0, RSTART + RLENGTH)
    }
  }'
exit 0
