# Has the setups count as done that were done when the image was made.
kept=/opt/tarn/l2/setup-ok
[ -d "$kept" ] || exit 0
mkdir -p /run/tarn/apps && cp -R "$kept/." /run/tarn/apps/
