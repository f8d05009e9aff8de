_twk_shell=$(command -v bash || command -v sh)
_twk_secrets=/run/tarn/runners/bin/tarn-app-secrets

# _twk_run <environment> <folder> <command> [<program that runs it>...]. The environment is a function that sets variables.
# Only the command gets them: they may hold anything, and its supervisor has to go on. Others may read what it writes.
_twk_run() (
  umask 022
  set -a
  "$1" 2>/dev/null
  set +a
  cd "$2" || exit
  _twk_command=$3
  shift 3
  exec "$@" "$_twk_shell" -lc "$_twk_command"
)

# The environment of an app in its folder.
_twk_in_app() {
  _twk_app_env
  PATH=$_twk_workdir/bin:$_twk_workdir/node_modules/.bin:$PATH
}

# Runs the command in the app's folder. A generated .env is away meanwhile, where a setup makes one from an example.
_twk_in_own() {
  [ ! -x "$_twk_secrets" ] || "$_twk_secrets" hide "$_twk_workdir" >/dev/null 2>&1
  _twk_run _twk_in_app "$@"
  set -- $?
  [ ! -x "$_twk_secrets" ] || "$_twk_secrets" show "$_twk_workdir" >/dev/null 2>&1
  return "$1"
}

# Waits until no other setup has the folder. The lock is the kernel's: it ends with its holder, whatever ended that.
_twk_lock() {
  mkdir -p "$1" && exec 9<"$1" && flock 9
}
_twk_unlock() {
  exec 9<&-
}

_twk_passed() {
  [ "$(cat "$1/setup-ok" 2>/dev/null)" = "$2" ]
}

# _twk_setup <state folder> <key> <label> <command...>: runs a setup, and notes the key once it has passed.
_twk_setup() {
  _twk_state=$1
  _twk_wanted=$2
  _twk_label=$3
  shift 3
  echo "=== Tarnwick: $_twk_label ==="
  rm -f "$_twk_state/setup-ok"
  # What the setup leaves running does not keep the lock.
  _twk_capture "$_twk_state/setup-log" "$@" 9<&-
  _twk_result=$?
  if [ "$_twk_result" -eq 0 ]; then
    echo "$_twk_wanted" >"$_twk_state/setup-ok"
  else
    echo "=== Tarnwick: $_twk_label failed (exit $_twk_result) ==="
  fi
  return "$_twk_result"
}

# Finds the state folder, the folder and the label of a repository, "." being the root.
_twk_find_repo() {
  _twk_repo_dir=$1
  if [ "$1" = . ]; then
    _twk_repo=$_twk_apps/.repo
    _twk_repo_workdir=/workspace
    _twk_repo_label='repo setup'
  else
    _twk_repo=$_twk_apps/.repo@$1
    _twk_repo_workdir=/workspace/$1
    _twk_repo_label="repo setup in $1"
  fi
}

# Runs the command in that repository. Its generated files hold no secrets meanwhile.
_twk_in_repo() {
  [ ! -x "$_twk_secrets" ] || "$_twk_secrets" strip "$_twk_repo_dir" >/dev/null 2>&1
  _twk_run _twk_repo_env "$_twk_repo_workdir" "$@"
  set -- $?
  [ ! -x "$_twk_secrets" ] || "$_twk_secrets" apply "$_twk_repo_dir" >/dev/null 2>&1
  return "$1"
}
