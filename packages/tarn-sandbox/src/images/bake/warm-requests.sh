# Has a server fill its caches: its port, then paths. What is slow the first time is done by the second.
command -v curl >/dev/null || exit 0
port=$1
shift
for path; do
  for seconds in 120 30; do
    curl --silent --output /dev/null --max-time "$seconds" "http://127.0.0.1:$port$path" || true
  done
done
