# Notes that the person stopped the services named after the first argument ("set"), or forgets it ("clear").
operation=$1
shift
for service; do
  folder=/run/tarn/services/$service
  mkdir -p "$folder" || exit 10
  if [ "$operation" = set ]; then
    : >"$folder/stopped" || exit 10
  else
    rm -f "$folder/stopped"
  fi
done
