# Runs a unit: its repository's setup, its own, and then its startup commands side by side. How it stands is in its folder.
_twk_name=$1
_twk_workdir=$2
_twk_repo_key=$3
_twk_find_repo "$4"
_twk_key=$5
_twk_batch=$6
_twk_port=$7
_twk_reset=$8
_twk_count=$9
shift 9
_twk_siblings=
while [ "$_twk_count" -gt 0 ]; do
  _twk_siblings="$_twk_siblings $1"
  _twk_count=$((_twk_count - 1))
  shift
done
_twk_repo_setup=$1
_twk_app_setup=$2
shift 2

_twk_unit=$_twk_apps/$_twk_name
# Whoever finds the id finds the batch, too.
echo "$_twk_batch" >"$_twk_unit/batch"
echo $$ >"$_twk_unit/pid"
_twk_fail() {
  echo "$_twk_batch" >"$_twk_unit/setup-done"
  echo "$1" >>"$_twk_unit/exit"
  exit "$1"
}

_twk_repo_env() { :; }
_twk_app_env() { :; }
_twk_environment=$_twk_environments/$_twk_name.env
if [ -e "$_twk_environment" ]; then
  . "$_twk_environment"
  rm -f "$_twk_environment"
fi

echo setup >"$_twk_unit/phase"
if [ -n "$_twk_repo_setup" ]; then
  _twk_lock "$_twk_repo"
  if ! _twk_passed "$_twk_repo" "$_twk_repo_key"; then
    # It failed for another unit that starts together with this one, and would again.
    { read -r _twk_failed_batch _twk_failure <"$_twk_repo/failed"; } 2>/dev/null
    if [ "$_twk_batch" != - ] && [ "$_twk_failed_batch" = "$_twk_batch" ]; then
      echo "=== Tarnwick: $_twk_repo_label failed (exit $_twk_failure) ==="
      _twk_fail "$_twk_failure"
    fi
    _twk_setup "$_twk_repo" "$_twk_repo_key" "$_twk_repo_label" _twk_in_repo "$_twk_repo_setup" || {
      _twk_failure=$?
      echo "$_twk_batch $_twk_failure" >"$_twk_repo/failed"
      _twk_fail "$_twk_failure"
    }
  fi
  _twk_unlock
fi

# For the notices in it.
(_twk_app_env)
if ! cd "$_twk_workdir" 2>/dev/null; then
  echo startup >"$_twk_unit/phase"
  echo "=== Tarnwick: the folder $_twk_workdir does not exist ==="
  _twk_fail 1
fi
if [ -n "$_twk_app_setup" ]; then
  _twk_lock "$_twk_unit"
  if ! _twk_passed "$_twk_unit" "$_twk_key"; then
    _twk_setup "$_twk_unit" "$_twk_key" "setup for $_twk_name" _twk_in_own . "$_twk_app_setup" || _twk_fail $?
  fi
  _twk_unlock
fi
echo "$_twk_batch" >"$_twk_unit/setup-done"

# Startups begin when every setup of the batch has ended. A unit that runs since an earlier one holds nobody up, and one
# that is yet to be launched gets a minute.
_twk_is_awaited() {
  _twk_read_launch "$1" || return 0
  _twk_is_ours=
  [ "$(cat "$_twk_apps/$1/batch" 2>/dev/null)" != "$_twk_batch" ] || _twk_is_ours=1
  if LC_ALL=C grep -qszxF "TARN_APP_LAUNCH=$_twk_tag" "/proc/$_twk_pid/environ"; then
    _twk_round=0
    [ -n "$_twk_is_ours" ]
  else
    [ -z "$_twk_is_ours" ]
  fi
}
for _twk_sibling in $_twk_siblings; do
  _twk_round=0
  while [ "$(cat "$_twk_apps/$_twk_sibling/setup-done" 2>/dev/null)" != "$_twk_batch" ]; do
    _twk_round=$((_twk_round + 1))
    [ "$_twk_round" -le 60 ] && _twk_is_awaited "$_twk_sibling" || break
    sleep 1
  done
done

if [ $# -eq 0 ]; then
  echo 'done' >"$_twk_unit/phase"
  exit 0
fi

[ "$_twk_port" = - ] || _twk_free_port "$_twk_port"
[ "$_twk_reset" = 0 ] || rm -rf .nuxt .output .next .svelte-kit .astro .angular/cache

# Seconds since a process began.
_twk_age_of() {
  _twk_read_group "$1"
  read -r _twk_uptime _twk_rest </proc/uptime
  set -- ${_twk_stat##*) }
  shift 19
  echo $((${_twk_uptime%.*} - $1 / 100))
}
# A server finds its own id in such a file and declines to start. After a restart of the container another has that id.
for _twk_file in tmp/pids/*.pid; do
  [ -f "$_twk_file" ] || continue
  _twk_id=$(head -n 1 "$_twk_file" | tr -dc 0-9)
  if [ -n "$_twk_id" ] && [ -d "/proc/$_twk_id" ]; then
    _twk_written=$(($(date +%s) - $(date -r "$_twk_file" +%s)))
    [ "$_twk_written" -gt $(($(_twk_age_of "$_twk_id") + 5)) ] || continue
  fi
  rm -f "$_twk_file"
done

# It has its time to come up from now on, however long the setup took.
date +%s >"$_twk_unit/started"
echo startup >"$_twk_unit/phase"
echo "=== Tarnwick: starting $_twk_name ==="
for _twk_startup; do
  printf '@@TWK_CMD %s %s\n' "$(date +%s%3N)" "$(printf '%s' "$_twk_startup" | tr '\n' '\036')"
  {
    _twk_run _twk_in_app . "$_twk_startup"
    echo $? >>"$_twk_unit/exit"
  } &
done
wait
