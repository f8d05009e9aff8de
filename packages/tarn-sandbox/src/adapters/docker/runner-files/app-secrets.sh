
# The generated file without the saved secrets, or with them at its end.
updated() {
  sed -E "/^($names)=/d" .env && { [ "$action" != apply ] || cat -- "$1"; }
}

update() (
  enter "$1" && [ -s "$2" ] && is_generated .env || exit
  names=$(sed -nE 's/^([A-Z_][A-Z0-9_]*)=.*/\1/p' "$2" | paste -sd '|' -)
  [ -z "$names" ] || replace .env 600 updated "$2"
)

action=$1
for ((at = 0; at < ${#folders[@]}; at += 3)); do
  [ "${folders[at]}" != "$2" ] || update "${folders[at + 1]}" "${folders[at + 2]}"
done
exit 0
