# Has the container find previews at this machine, and trust their certificates: the root, then the names.
set -euo pipefail
root=$1
shift
marker='# tarn-local-preview'

address=$(getent ahostsv4 host.docker.internal | awk 'NR == 1 { print $1 }') || address=
kept=$(grep -vF "$marker" /etc/hosts) || true
# The file is a mount, so it can be written but not replaced. On Linux nothing leads to the machine's own addresses.
{
  printf '%s\n' "$kept"
  if [ -n "$address" ]; then
    for host in "$@"; do printf '%s %s %s\n' "$address" "$host" "$marker"; done
  fi
} >/etc/hosts

bundle=/etc/ssl/certs/ca-certificates.crt
trusted=$(<"$bundle") || trusted=
if [[ $trusted != *"$root"* ]]; then
  # What update-ca-certificates comes to. It would read all others anew, and each new container wait for it.
  certificate=/usr/local/share/ca-certificates/tarn-local-preview.crt
  printf '%s\n' "$root" >"$certificate"
  chmod 644 "$certificate"
  ln -sf "$certificate" "/etc/ssl/certs/$(openssl x509 -noout -hash -in "$certificate").0"
  printf '%s\n' "$root" >>"$bundle"
fi
