# Whether the container holds exactly the tools of the first argument. Ends with 3 when it does not, and with 4 when they
# could not be installed before: then it prints how that ended. With a second argument it does not look for that.
tools=/opt/tarn/l1-tools
spec=$tools.spec
failed=$tools.failed
rm -f /etc/profile.d/tarn-local-tools.sh /etc/profile.d/tarn-local-tools.sh.tmp
if [ -z "$1" ]; then
  rm -f "$tools" "$spec" /etc/profile.d/tarn-nix-tools.sh
  exit 0
fi
if [ "$(cat "$spec" 2>/dev/null)" != "$1" ]; then
  [ -z "$2" ] && [ "$(head -n 1 "$failed" 2>/dev/null)" = "$1" ] || exit 3
  sed 1d "$failed"
  exit 4
fi
# Commands alone leave no folder.
for entry in $1; do
  case $entry in
    run:*) ;;
    *) [ -d "$tools" ] || exit 3 ;;
  esac
done
