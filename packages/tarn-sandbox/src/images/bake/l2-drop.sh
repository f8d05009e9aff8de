# Removes entries from what the image keeps of the workspace. Standard input names them as for their capture.
cd /opt/tarn/l2/workspace 2>/dev/null || exit 0
xargs -0 -r rm -rf --
