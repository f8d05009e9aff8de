# Has the setups count as done that were done when the image was made, unless somebody had them all run again.
kept=/opt/tarn/l2/setup-ok
[ -d "$kept" ] || exit 0
mkdir -p /run/tarn/apps && cp -R "$kept/." /run/tarn/apps/ || exit
[ ! -e /dev/shm/tarn-setup-owed ] || rm -f /run/tarn/apps/*/setup-ok /run/tarn/apps/.repo*/setup-ok
