# Puts the files that come as an archive in the place of a folder.
set -e
rm -rf "$1-next" "$1-previous"
mkdir -p "$1" "$1-next"
base64 -d | tar -xz -C "$1-next"
mv "$1" "$1-previous"
mv "$1-next" "$1"
rm -rf "$1-previous"
