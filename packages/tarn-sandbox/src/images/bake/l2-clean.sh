# Leaves nothing in the container of what ran there, except which setups are done.
set -e
shopt -s nullglob
apps=/run/tarn/apps
kept=/opt/tarn/l2/setup-ok
rm -rf /run/tarn/services "$kept"
for mark in "$apps"/*/setup-ok "$apps"/.repo*/setup-ok; do
  folder=${mark%/setup-ok}
  mkdir -p "$kept/${folder##*/}"
  cp "$mark" "$kept/${folder##*/}/setup-ok"
done
rm -rf "$apps"
