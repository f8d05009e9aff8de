#!/bin/sh
# Starts the gateway, with a certificate of its own that it makes when it starts for the first time.
set -e
# Where the gateway brings its own openssl.
PATH=$PATH:/usr/local/kong/bin
folder=/tmp/tarn-tls
mkdir -p "$folder"
if [ ! -s "$folder/cert.pem" ]; then
  # The system's own settings may add a second basic constraint, which no program accepts.
  cat >"$folder/openssl.cnf" <<'SETTINGS'
[req]
distinguished_name = name
x509_extensions = extensions
prompt = no
[name]
CN = localhost
[extensions]
subjectAltName = DNS:localhost,IP:127.0.0.1
basicConstraints = critical,CA:TRUE
SETTINGS
  openssl req -x509 -config "$folder/openssl.cnf" -newkey rsa:2048 -nodes -days 3650 \
    -keyout "$folder/key.pem" -out "$folder/new.pem" >/dev/null 2>&1
  chmod 600 "$folder/key.pem"
  mv "$folder/new.pem" "$folder/cert.pem"
fi
exec "$(ls /docker-entrypoint.sh /entrypoint.sh 2>/dev/null | head -n 1)" kong docker-start
