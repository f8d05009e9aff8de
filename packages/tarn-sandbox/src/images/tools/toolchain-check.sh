# Whether the container holds exactly the tools of the first argument. Ends with 3 when it does not.
tools=/opt/tarn/l1-tools
spec=$tools.spec
rm -f /etc/profile.d/tarn-local-tools.sh /etc/profile.d/tarn-local-tools.sh.tmp
if [ -z "$1" ]; then
  rm -f "$tools" "$spec"
  exit 0
fi
[ "$(cat "$spec" 2>/dev/null)" = "$1" ] || exit 3
# Commands alone leave no folder.
for entry in $1; do
  case $entry in
    run:*) ;;
    *) [ -d "$tools" ] || exit 3 ;;
  esac
done
