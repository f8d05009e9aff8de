# Puts a file there that only its owner reads.
set -e
umask 077
cat >"$1.new"
mv "$1.new" "$1"
