export LC_ALL=C
umask 077
set -o noclobber -o pipefail

# Goes into a folder of the workspace, unless a link leads out of it.
enter() {
  cd -P -- "$1" 2>/dev/null || return
  case $PWD/ in
    /workspace/*) ;;
    *) return 1 ;;
  esac
}

# Reads a file into "text". A link is not read.
read_file() {
  text=
  [ -f "$1" ] && [ ! -L "$1" ] || return
  IFS= read -r -d '' text <"$1" 2>/dev/null || true
}

is_generated() { read_file "$1" && [[ ${text%%$'\n'*} == *"$mark"* ]]; }

# Where the folder's generated .env lies while a setup runs that may make one. It ends with the setup's shell.
find_away() {
  away=/dev/shm/tarn-dotenv/${PWD//\//%}
  [ ! -f "$away" ] || kill -0 "$(<"$away.pid")" 2>/dev/null || rm -f -- "$away" "$away.pid"
}

# Puts what a command prints in the place of a file, with this mode. What stands there is never written through.
replace() {
  local file=$1 mode=$2 new=$1.tarn-new
  shift 2
  [ ! -e "$new" ] && [ ! -L "$new" ] || rm -rf -- "$new"
  "$@" >"$new" && { [ "$mode" = 600 ] || chmod "$mode" "$new"; } && mv -fT -- "$new" "$file" && return
  rm -rf -- "$new"
  return 1
}
