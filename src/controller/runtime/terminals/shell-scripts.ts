const FOLDER = "/tmp/tarn-terminal";

/**
 * Notes the shell's process, group and session under the first argument, then becomes the command that follows, so that
 * the terminal keeps the process that was noted.
 */
const OPEN_SCRIPT = `id=$1
shift
mkdir -p ${FOLDER}
chmod 700 ${FOLDER}
read -r stat </proc/$$/stat
noted() { printf '%s %s %s\\n' $$ "$3" "$4"; }
noted \${stat##*) } >"${FOLDER}/$id.pid"
if command -v "$1" >/dev/null 2>&1; then exec "$@"; fi
exec /bin/sh -l`;

const LOGIN_COMMAND = "if command -v zsh >/dev/null 2>&1; then exec zsh -l; fi; exec bash -l";

/**
 * Hangs up what a terminal left running, and kills what is there after the grace. When the noted id stands for another
 * process by now, nothing is touched.
 */
const END_SCRIPT = `file="${FOLDER}/$1.pid"
grace=$2
read -r pid group session <"$file" || exit 0
rm -f "$file"
for number in "$pid" "$group" "$session"; do
  case $number in '' | *[!0-9]*) exit 0 ;; esac
done
[ "$pid" -gt 1 ] || exit 0

scope=process
if [ "$pid" = "$session" ]; then scope=session; elif [ "$pid" = "$group" ]; then scope=group; fi
in_scope() {
  case $scope in
    session) [ "$5" = "$pid" ] ;;
    group) [ "$4" = "$pid" ] ;;
    *) [ "$1" = "$pid" ] ;;
  esac
}
targets() {
  for stat in /proc/[0-9]*/stat; do
    read -r line <"$stat" || continue
    set -- "\${line%% *}" \${line##*) }
    [ "$1" = $$ ] || ! in_scope "$@" || printf '%s ' "$1"
  done
}
if read -r line <"/proc/$pid/stat"; then in_scope "$pid" \${line##*) } || exit 0; fi

found=$(targets)
[ -n "$found" ] || exit 0
kill -HUP $found
sleep "$grace"
found=$(targets)
[ -z "$found" ] || kill -KILL $found
exit 0`;

/** What a terminal runs in the container: the person's login shell. */
export function shellCommand(sessionId: string): string[] {
  return ["/bin/sh", "-c", OPEN_SCRIPT, "sh", sessionId, "bash", "-lc", LOGIN_COMMAND];
}

/** Ends with 0 while a program has the terminal, which its shell has otherwise. */
const AT_WORK_SCRIPT = `read -r pid _ <"${FOLDER}/$1.pid" && read -r line <"/proc/$pid/stat" || exit 1
set -- \${line##*) }
[ "$3" != "$6" ]`;

export function atWorkCommand(sessionId: string): string[] {
  return ["/bin/sh", "-c", AT_WORK_SCRIPT, "sh", sessionId];
}

/** What ends everything that the terminal started. */
export function endCommand(sessionId: string, graceSeconds: number): string[] {
  return ["/bin/sh", "-c", `{ ${END_SCRIPT}\n} 2>/dev/null`, "sh", sessionId, String(graceSeconds)];
}
