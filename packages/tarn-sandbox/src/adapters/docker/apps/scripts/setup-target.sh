# Runs one setup now, whether or not it has passed before. Arguments: "repo" or "app", the unit's name, its folder, the
# setup's key, its script, how many seconds it may take, and the repository's folder. Its environment comes on the input.
_twk_kind=$1
_twk_name=$2
_twk_workdir=$3
_twk_key=$4
_twk_script=$5
_twk_seconds=$6
_twk_find_repo "$7"
_twk_unit=$_twk_apps/$_twk_name

umask 077
_twk_environment=$(cat)
_twk_app_env() { eval "$_twk_environment"; }
_twk_repo_env() { eval "$_twk_environment"; }
_twk_enter "$_twk_unit" || exit 10
exec </dev/null >>log 2>&1
# A running unit has its own.
[ -n "$(_twk_members "$_twk_name")" ] || _twk_rotate_while kill -0 $$ >/dev/null 2>&1 &

(_twk_app_env)
set -- "$_twk_script" "$(command -v timeout)" -k 10 "$_twk_seconds"
if [ "$_twk_kind" = repo ]; then
  _twk_lock "$_twk_repo"
  _twk_setup "$_twk_repo" "$_twk_key" "$_twk_repo_label" _twk_in_repo "$@"
else
  _twk_lock "$_twk_unit"
  _twk_setup "$_twk_unit" "$_twk_key" "setup for $_twk_name" _twk_in_own "$_twk_workdir" "$@"
fi
