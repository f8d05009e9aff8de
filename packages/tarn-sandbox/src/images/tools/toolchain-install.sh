# Runs the install script of the second argument for at most as many seconds as the third says. What the container holds
# is written down only after an install that ended well, so that a broken one is never taken for the tools.
spec=/opt/tarn/l1-tools.spec
failed=/opt/tarn/l1-tools.failed
log=/tmp/tarn-l1-tools.log
mkdir -p /opt/tarn && rm -f "$spec" "$failed" || exit 10
if command -v timeout >/dev/null 2>&1; then
  timeout -k 10 "$3" bash -c "$2" >"$log" 2>&1
else
  bash -c "$2" >"$log" 2>&1
fi
case $? in
  0)
    printf %s "$1" >"$spec" || exit 10
    exit 0
    ;;
  124 | 137) ended=21 ;;
  *) ended=20 ;;
esac
# The next run need not wait for the same again.
{
  printf '%s\n' "$1" $ended
  [ $ended = 21 ] || grep -m 3 error "$log" | cut -c 1-300
} >"$failed"
sed 1,2d "$failed"
exit $ended
