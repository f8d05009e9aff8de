# Puts all that a step changed outside the workspace into one folder, from which it is merged with what others changed.
set -eo pipefail
changes=/opt/tarn-l2-changes/root
mkdir -p "$changes" /opt/tarn/l2/workspace
cd /
elsewhere=(-path ./opt/tarn/l2/workspace)
for folder in workspace opt/tarn-l2-changes proc sys dev tmp run; do elsewhere+=(-o -path "./$folder"); done
changed() { find . -xdev -mindepth 1 \( "${elsewhere[@]}" \) -prune -o -cnewer /tmp/tarn-l2-stamp "$@" -print0; }
# Folders for their permissions, everything else as it is.
changed -type d | tar --null --no-recursion -T - -cf - | tar -C "$changes" -xpf -
changed ! -type d | xargs -0 -r cp --no-dereference --link --parents -t "$changes"
