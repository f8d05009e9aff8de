# One repository's setup as a step of an image's build. What the setup makes stays in the image. One that fails or takes too
# long runs again later, when the services are there. The arguments are the number of the step, the name of the repository's
# runner, its folder, and "parallel" when other steps run beside this one.
meta=/run/tarn-build/meta
index=$1
runner=$2
dir=$3
log=/workspace/.tarn/logs/$runner-setup.log

[ -z "$4" ] || touch /tmp/tarn-l2-stamp
timeout --signal=TERM --kill-after=10s 300s bash "$meta/deps-setup.sh" "$index" "$runner" "$dir"
ended=$?
# What it left running would go on writing. Only a step that has its processes to itself may end all of them.
if [ $$ -eq 1 ] || [ $PPID -eq 1 ]; then kill -KILL -1 2>/dev/null; fi
if [ -e "$log" ]; then
  echo "=== $log ==="
  tail -n 40 "$log" | tail -c 1500
fi
if [ $ended -ne 0 ]; then
  echo "tarn-setup-deferred: $dir — setup needs live services; it re-runs in the service tail (with services up) before commit."
fi
bash "$meta/deps-capture.sh" "$runner" || exit 1
[ -z "$4" ] || bash "$meta/deps-changes.sh"
