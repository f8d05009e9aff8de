
if [ $# -eq 0 ]; then
  echo "usage: tarn-run <app-or-repo> [command…]" >&2
  echo "available: $tarn_available" >&2
  exit 2
fi
exec "$tarn_bin/$1" "${@:2}"
