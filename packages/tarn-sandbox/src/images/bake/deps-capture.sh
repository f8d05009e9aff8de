# Keeps what a step's setup made and what it changed, and leaves nothing of the project.
set -eo pipefail
export LC_ALL=C
. /run/tarn-build/meta/deps-listings.sh
effects=/opt/tarn/l2/deps-effects/$1
before=/tmp/tarn-deps-before
after=/tmp/tarn-deps-after

paths() { cut -z -d ' ' -f 5- | sort -zu; }
not_project() { comm -z -23 - <(sort -z "$meta/project"); }

cd /workspace || exit 0
if [ -e $before ]; then
  list_effects >"$effects/after"
  { sha256sum --check --quiet "$meta/hashes" 2>/dev/null || true; } |
    sed -n 's/: FAILED.*//p' | tr '\n' '\0' >"$effects/changed"
  list_entries >$after
  comm -z -13 $before $after | paths | not_project | bash "$meta/l2-capture.sh"
  comm -z -23 <(paths <$before) <(paths <$after) | not_project | bash "$meta/l2-drop.sh"
  rm $before $after
fi
find /workspace -mindepth 1 -delete
