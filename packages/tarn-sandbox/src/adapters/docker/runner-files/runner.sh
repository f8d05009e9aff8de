
# Development servers watch the files of a project with a descriptor for each.
ulimit -n 1048576 2>/dev/null || ulimit -Sn hard 2>/dev/null

set -a
for tarn_file in "${tarn_environment[@]}"; do
  [ ! -r "$tarn_file" ] || . "$tarn_file"
done
set +a
unset tarn_file

cd "$tarn_folder" 2>/dev/null || {
  echo "tarn: $tarn_folder not found" >&2
  exit 1
}
export PATH="$PWD/bin:$PWD/node_modules/.bin:$PATH"
[ $# -gt 0 ] || exec "${SHELL:-/bin/bash}" -l
exec -- "$@"
