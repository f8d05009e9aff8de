export LC_ALL=C
set -o pipefail

# Goes into a folder of the workspace, unless a link leads out of it.
enter() {
  cd -P -- "$1" 2>/dev/null || return
  case $PWD/ in
    /workspace/*) ;;
    *) return 1 ;;
  esac
}

# Whether a file was generated, and is no link to one that was.
is_generated() {
  local line=
  [ -f "$1" ] && [ ! -L "$1" ] || return
  IFS= read -r -n 200 line <"$1" 2>/dev/null
  [[ $line == *"$mark"* ]]
}

# Puts what a command prints in the place of a file, with this mode. What stands there is never written through.
replace() {
  local file=$1 mode=$2 new=$1.tarn-new
  shift 2
  rm -rf -- "$new"
  (umask 077 && set -C && "$@" >"$new") && chmod "$mode" "$new" && mv -fT -- "$new" "$file" && return
  rm -rf -- "$new"
  return 1
}
