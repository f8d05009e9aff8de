# Prints the last lines of a log. Arguments: its folder, its name and how many.
cd "$_twk_apps/$1" 2>/dev/null || exit 0
for _twk_part in "$2.1" "$2"; do
  [ ! -f "$_twk_part" ] || tail -c 262144 "$_twk_part"
done | tail -n "$3" | tail -c 262144
