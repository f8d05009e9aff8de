
# Every program that starts here is waited for by somebody's prompt, so what the shell can do by itself, it does.

# Leaves a file alone that is as it should be: development servers start again when their environment is written.
put() {
  read_file "$1" && [ "$text" = "$3" ] || replace "$1" "$2" printf %s "$3"
}

# Prints the text for a file. When some variables could not be read, those that only the file has stay in it, and so does
# their order: development servers start again when it changes.
filled() {
  if [ -z "$keeps" ] || [ ! -f "$1" ] || [ -L "$1" ]; then
    printf %s "$2"
    return
  fi
  awk -v header="$names_header" '
    { key = index($0, header) == 1 ? header : match($0, /^(export )?[A-Za-z_][A-Za-z0-9_]*=/) ? substr($0, 1, RLENGTH) : "" }
    at == 1 && key != "" { line[key] = $0; keys[++count] = key }
    at == 1 { next }
    key in line { $0 = line[key]; delete line[key] }
    { print }
    END { for (i = 1; i <= count; i++) if (keys[i] in line) print line[keys[i]] }
  ' at=1 <(printf %s "$2") at=2 "$1"
}

# The environments are replaced as a whole, so that nothing stays of apps that are gone.
begin_environment() {
  local at kind
  while read -r _ at kind _; do
    [ "$at $kind" != "/dev/shm tmpfs" ] || break
  done </proc/mounts
  [ "$at $kind" = "/dev/shm tmpfs" ] || exit 3
  rm -rf -- "$root.new"
  if [ -n "$keeps" ] && [ -d "$root" ]; then
    cp -a -- "$root" "$root.new" || exit 4
  else
    mkdir "$root.new" "$root.new/env" "$root.new/env/dotenv-secrets" || exit 4
  fi
}
environment() { filled "$root/$1" "$2" >|"$root.new/$1" || exit 4; }
end_environment() { rm -rf -- "$root" && mv -T "$root.new" "$root" || exit 4; }

begin_scripts() { [ -d "$bin" ] || (umask 022 && mkdir -p "$bin") || exit 5; }
script() { put "$@" || exit 5; }
# Zsh, which the person's terminals have, reads no profile by itself.
end_scripts() {
  [ -d /etc/zsh ] || return 0
  read_file /etc/zsh/zlogin
  [[ $text == *". $profile"* ]] || put /etc/zsh/zlogin 644 "$text"$'\n'". $profile"$'\n' || exit 5
}

dotenv() {
  enter "$1" || return 0
  find_away
  if [ "$2" = .env ] && [ -f "$away" ]; then
    put "$away" 600 "$(filled "$away" "$4")"$'\n' || printf 'failed\t%s\n' "$3"
  elif { [ -e "$2" ] || [ -L "$2" ]; } && ! is_generated "$2"; then
    printf 'kept\t%s\n' "$3"
  else
    put "$2" 600 "$(filled "$2" "$4")"$'\n' || printf 'failed\t%s\n' "$3"
  fi
}

# Takes the saved secrets out of a generated file that belongs to no app any more.
scrub() {
  local names outcome=failed
  enter "$1" && is_generated .env || return 0
  names=$(sed -n "s/^$names_header//p" .env | head -n 1 | tr ', ' '\n\n' | grep -xE '[A-Z_][A-Z0-9_]*' | paste -sd '|' -)
  [ -n "$names" ] || return 0
  replace .env 600 sed -E "/^$names_header/d; /^($names)=/d" .env && outcome=scrubbed
  printf '%s\t%s\n' "$outcome" "$2"
}
