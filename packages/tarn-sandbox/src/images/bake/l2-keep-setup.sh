# Has the setups count as done that were done when the image was made, unless somebody had them all run again. Those whose
# marks are the arguments run again in any case.
kept=/opt/tarn/l2/setup-ok
[ -d "$kept" ] || exit 0
mkdir -p /run/tarn/apps && cp -R "$kept/." /run/tarn/apps/ || exit
for mark; do rm -f "/run/tarn/apps/$mark/setup-ok" || exit; done
[ ! -e /dev/shm/tarn-setup-owed ] || rm -f /run/tarn/apps/*/setup-ok /run/tarn/apps/.repo*/setup-ok
