umask 022

# No value stands in the arguments of a program, and none passes through a file on the way.
decoded() { printf %s "$1" | base64 -d; }

# Leaves a file alone that is as it should be: development servers start again when their environment is written.
put() {
  [ ! -L "$1" ] && [ -f "$1" ] && decoded "$3" | cmp -s - "$1" && return
  replace "$1" "$2" decoded "$3"
}

# The environments are replaced as a whole, so that nothing stays of apps that are gone.
begin_environment() {
  grep -q '^[^ ]* /dev/shm tmpfs ' /proc/mounts || exit 3
  rm -rf -- "$root.new"
  mkdir -m 700 "$root.new" "$root.new/env" "$root.new/env/dotenv-secrets" || exit 4
}
environment() { (umask 077 && decoded "$2" >"$root.new/$1") || exit 4; }
end_environment() { rm -rf -- "$root" && mv -T "$root.new" "$root" || exit 4; }

begin_scripts() { mkdir -p "$bin" || exit 5; }
script() { put "$@" || exit 5; }
# Zsh, which the person's terminals have, reads no profile by itself.
end_scripts() {
  [ -d /etc/zsh ] && ! grep -qsxF ". $profile" /etc/zsh/zlogin || return 0
  printf '. %s\n' "$profile" >>/etc/zsh/zlogin || exit 5
}

dotenv() (
  enter "$1" || exit 0
  if [ -e "$2" ] || [ -L "$2" ]; then
    is_generated "$2" || { printf 'kept\t%s\n' "$3" && exit 0; }
  fi
  put "$2" 600 "$4" || printf 'failed\t%s\n' "$3"
)

# Takes the saved secrets out of a generated file that belongs to no app any more.
scrub() (
  enter "$1" && is_generated .env || exit 0
  names=$(sed -n "s/^$names_header//p" .env | head -n 1 | tr ', ' '\n\n' | grep -xE '[A-Z_][A-Z0-9_]*' | paste -sd '|' -)
  [ -n "$names" ] || exit 0
  outcome=failed
  replace .env 600 sed -E "/^$names_header/d; /^($names)=/d" .env && outcome=scrubbed
  printf '%s\t%s\n' "$outcome" "$2"
)
