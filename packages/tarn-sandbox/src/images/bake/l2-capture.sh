# Copies entries of the workspace into the image, for the containers that start from there. Standard input names them by
# their paths, each ended by a NUL, and a folder without what lies in it.
set -eo pipefail
outputs=/opt/tarn/l2/workspace
list=$(mktemp)
trap 'rm -f "$list"' EXIT
cat >"$list"
mkdir -p "$outputs"
cd "$outputs"
# A file may have come in the place of a folder.
xargs -0 -r rm -rf -- <"$list"
tar -C /workspace --null --no-recursion -T "$list" -cf - | tar -xpf -
