# Names the services that the person stopped. What tells of the container's ports follows in the same shell.
for mark in /run/tarn/services/*/stopped; do
  [ -e "$mark" ] || continue
  folder=${mark%/stopped}
  printf 'M\t%s\n' "${folder##*/}"
done
