# Copies what the image's setup made into the workspace, where a file that is there stays.
set -o pipefail
outputs=/opt/tarn/l2/workspace
[ -d "$outputs" ] || exit 0
tar -C "$outputs" -cf - . | tar -C /workspace --skip-old-files -xpf -
