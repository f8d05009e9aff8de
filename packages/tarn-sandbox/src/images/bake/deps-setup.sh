# Runs the setup of a step on a copy of the project. It ends with 90 when that could not be made.
set -o pipefail
. /run/tarn-build/meta/deps-listings.sh
index=$1
runner=$2
dir=$3
effects=/opt/tarn/l2/deps-effects/$runner
logs=/workspace/.tarn/logs

# An image may hold an older state of the project there.
mkdir -p /workspace "$effects" && find /workspace -mindepth 1 -delete && cp -a /run/tarn-build/src/. /workspace || exit 90
bash "$meta/l2-hydrate.sh" || exit 90
mkdir -p "$logs" && cd /workspace || exit 90
list_effects >"$effects/before" && list_entries >/tmp/tarn-deps-before || exit 90

# Defines the repository's environment, its commands, and what proves that they ran.
. "/run/tarn-build/repo-setup-$index.sh"
(
  if [ "$dir" = . ]; then echo '=== Tarnwick: repo setup ==='; else echo "=== Tarnwick: repo setup in $dir ==="; fi
  set -a
  _twk_repo_env
  set +a
  cd "/workspace/$dir" || exit 1
  exec bash -l <(printf %s "$tarn_setup")
) >"$logs/$runner-setup.log" 2>&1 </dev/null || exit

mark=/opt/tarn/l2/setup-ok/$tarn_setup_mark
mkdir -p "$mark" && echo "$tarn_setup_key" >"$mark/setup-ok" || exit 92
