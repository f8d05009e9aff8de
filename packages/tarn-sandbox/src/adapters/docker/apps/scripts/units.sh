_twk_apps=/run/tarn/apps
_twk_environments=/dev/shm/tarn-apps

# Makes a folder and enters it. Fails where a link leads elsewhere.
_twk_enter() {
  mkdir -p "$1" && cd -P "$1" && [ "$PWD" = "$1" ]
}

# Reads the id of a unit's supervisor, which is that of its process group, and the tag of its launch.
_twk_read_launch() {
  _twk_pid=
  _twk_tag=
  { read -r _twk_pid <"$_twk_apps/$1/pid" && read -r _twk_tag <"$_twk_apps/$1/launch"; } 2>/dev/null
}

# Prints the processes of a unit: those of its group that carry its tag. An id alone proves nothing, since ids begin anew
# with every start of the container.
_twk_members() {
  _twk_read_launch "$1" || return 0
  for _twk_found in $(LC_ALL=C grep -lszxF "TARN_APP_LAUNCH=$_twk_tag" /proc/[0-9]*/environ); do
    _twk_found=${_twk_found#/proc/}
    _twk_found=${_twk_found%/environ}
    _twk_read_group "$_twk_found"
    [ "$_twk_group" != "$_twk_pid" ] || echo "$_twk_found"
  done
}

_twk_read_group() {
  _twk_stat=
  { read -r _twk_stat <"/proc/$1/stat"; } 2>/dev/null
  # Before that stands the program's name, which may hold anything.
  set -- ${_twk_stat##*) }
  _twk_group=$3
}

# Waits until the command prints nothing, for as many times 0.2 s as the first argument says.
_twk_until_none() {
  _twk_rounds=$1
  shift
  while [ -n "$("$@")" ]; do
    [ "$_twk_rounds" -gt 0 ] || return 1
    _twk_rounds=$((_twk_rounds - 1))
    sleep 0.2
  done
}
