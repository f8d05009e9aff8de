# Makes the user that the units run as, and hands over what is theirs. Arguments: the ids of the user and the group, the
# home folder and the name.
set -e
grep -q "^[^:]*:[^:]*:$1:" /etc/passwd || echo "$4:x:$1:$2:$4:$3:/bin/bash" >>/etc/passwd
grep -q "^[^:]*:[^:]*:$2:" /etc/group || echo "$4:x:$2:" >>/etc/group
mkdir -p "$3" /run/tarn/apps /dev/shm/tarn-apps
[ "$(stat -c %u "$3")" = "$1" ] || chown "$1:$2" "$3"
chmod a+x /run/tarn
for folder in /run/tarn/apps /dev/shm/tarn-apps /workspace/.tarn /dev/shm/tarn-runners; do
  [ ! -e "$folder" ] || chown -hR "$1:$2" "$folder"
done
if [ ! -e /run/tarn/handed-over ]; then
  find /workspace -xdev ! -user "$1" -exec chown -h "$1:$2" {} +
  : >/run/tarn/handed-over
fi
