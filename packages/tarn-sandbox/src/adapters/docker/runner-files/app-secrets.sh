
# The generated file without the saved secrets, or with them at its end.
updated() {
  sed -E "/^($names)=/d" .env && { [ "$action" != apply ] || cat -- "$1"; }
}

update() (
  enter "$1" && [ -s "$2" ] && is_generated .env || exit
  names=$(sed -nE 's/^([A-Z_][A-Z0-9_]*)=.*/\1/p' "$2" | paste -sd '|' -)
  [ -z "$names" ] || replace .env 600 updated "$2"
)

# A project with an example of an .env has its setup copy that, unless there is one.
hide() (
  enter "$1" && is_generated .env || exit 1
  for example in .env.{example,sample,dist,template} .env.*.example example.env; do
    [ -f "$example" ] || continue
    find_away
    mkdir -p "${away%/*}" && echo "$PPID" >|"$away.pid" && cat .env >|"$away" && rm .env
    exit
  done
  exit 1
)

show() (
  enter "$1" && find_away && [ -f "$away" ] || exit 1
  [ -e .env ] || [ -L .env ] || replace .env 600 cat -- "$away"
  rm -f -- "$away" "$away.pid"
)

action=$1
case $action in
  hide | show)
    "$action" "$2"
    exit 0
    ;;
  strip) move=hide ;;
  *) move=show ;;
esac
for ((at = 0; at < ${#folders[@]}; at += 3)); do
  [ "${folders[at]}" != "$2" ] || "$move" "${folders[at + 1]}" || update "${folders[at + 1]}" "${folders[at + 2]}"
done
exit 0
