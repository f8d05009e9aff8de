# Puts the files that come as an archive in the place of a folder, and notes their digest beside it.
set -e
folder=$1
rm -rf "$folder-next" "$folder-previous"
mkdir -p "$folder" "$folder-next"
base64 -d | tar -xz -C "$folder-next"
rm -f "$folder.digest"
mv "$folder" "$folder-previous"
mv "$folder-next" "$folder"
rm -rf "$folder-previous"
printf %s "$2" >"$folder.digest"
