#!/bin/sh
# Starts the sign-in server with the addresses of the preview, which are only known once the container is there.
set -e
if [ -e /tarn/runtime.env ]; then
  set -a
  . /tarn/runtime.env
  set +a
fi
exec auth
