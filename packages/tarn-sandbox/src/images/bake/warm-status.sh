# Prints the status with which a server answers: its port, a path.
if ! command -v curl >/dev/null; then
  echo nocurl
  exit 0
fi
curl --silent --output /dev/null --write-out '%{http_code}' --max-time 5 "http://127.0.0.1:$1$2" || true
