#!/usr/bin/env bash
# Starts the screen and what shows and drives it. When one of them ends, all do, and the container with them.
set -euo pipefail

geometry="${DESKTOP_GEOMETRY:-1280x800}"
mkdir -p "${DESKTOP_RECORDINGS:-/tmp/desktop-recordings}"
mkdir -p -m 1777 /tmp/.X11-unix
# A restarted container finds those of its last run.
rm -f /tmp/.X0-lock /tmp/.X11-unix/X0

Xvfb :0 -screen 0 "${geometry}x24" -nolisten tcp -dpi 96 &
for _ in $(seq 50); do
  [ -S /tmp/.X11-unix/X0 ] && break
  sleep 0.1
done
if [ ! -S /tmp/.X11-unix/X0 ]; then
  echo "desktop: Xvfb did not start" >&2
  exit 1
fi

# Apps run in another container, which shares no more than the network.
socat TCP-LISTEN:6000,bind=127.0.0.1,reuseaddr,fork UNIX-CONNECT:/tmp/.X11-unix/X0 &
openbox &
x11vnc -display :0 -localhost -rfbport 5900 -forever -shared -nopw -quiet &
websockify --web /usr/share/novnc 0.0.0.0:6080 127.0.0.1:5900 &
python3 /usr/local/lib/desktop/control.py &

echo "desktop: ready on DISPLAY=127.0.0.1:0 (${geometry}), live view :6080, control :6090"
wait -n || true
echo "desktop: a display process exited" >&2
exit 1
