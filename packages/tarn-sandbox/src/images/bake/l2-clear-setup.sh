# Has every setup run again, also when l2-keep-setup.sh is at work or comes later.
: >/dev/shm/tarn-setup-owed
rm -f /run/tarn/apps/*/setup-ok /run/tarn/apps/.repo*/setup-ok
