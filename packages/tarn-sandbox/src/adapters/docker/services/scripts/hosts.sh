# Makes the names of the services lead to the container itself, whose network they share.
for service; do
  awk -v name="$service" '
    { sub(/#.*/, "") }
    $1 == "127.0.0.1" { for (field = 2; field <= NF; field++) if ($field == name) found = 1 }
    END { exit !found }
  ' /etc/hosts && continue
  printf '127.0.0.1\t%s # tarn-services\n' "$service" >>/etc/hosts || exit 20
done
