/**
 * Both scripts keep everything in Git data of their own, which only reads the objects of the workspace's repository:
 * that gets no commit, branch or work tree, and no program starts that its settings name.
 */
const PREAMBLE = `set -eu
workspace=$1 tree=$2 data=$2.git
safe() { git -c safe.directory='*' -c core.fsmonitor=false -c core.hooksPath=/dev/null -c core.looseCompression=0 "$@"; }
commit() { safe -c user.name=tarn -c user.email=tarn@localhost commit-tree -m 'Made for a sub-agent' "$@"; }
others() { safe ls-files --others --exclude-standard; }
repositories='/"\\{0,1\\}$'
# As "git add -A" does it, but for repositories within the folder: it fails over one that has no commit yet.
add_files() { safe add -u . && others | sed "\\:$repositories:d" | safe update-index --add --remove --replace --stdin; }`;

/**
 * Gives 3 when the workspace has no repository of its own, or one that holds others. Tells the work trees that are there,
 * each as a file that is named after its owner.
 */
export const CUT_SCRIPT = `${PREAMBLE}
owner=$3
[ -e "$workspace/.git" ] || exit 3
cd "$workspace"
own=$(safe rev-parse --absolute-git-dir)
common=$(safe rev-parse --path-format=absolute --git-common-dir)
head=$(safe rev-parse -q --verify HEAD) || head=
mkdir -p "$(dirname "$tree")"
printf '*\\n' >"$(dirname "$tree")/.gitignore"
safe init -q --bare --template= "$data"
: >"$data/owner-$owner"
mkdir -p "$data/info" "$data/objects/info"
printf '%s\\n' "$common/objects" >"$data/objects/info/alternates"
{ cat "$common/info/exclude" 2>/dev/null || :; printf '/.tarn/\\n'; } >"$data/info/exclude"
cp "$own/index" "$data/index" 2>/dev/null || :
export GIT_DIR="$data"
safe config core.bare false
export GIT_WORK_TREE="$workspace"
if others | grep -q "$repositories"; then exit 3; fi
add_files
if safe ls-files -s | grep -q '^160000'; then exit 3; fi
unset GIT_WORK_TREE
cp "$data/index" "$data/workspace-index"
commit "$(safe write-tree)" \${head:+-p "$head"} >"$data/base"
safe update-ref --no-deref HEAD "$(cat "$data/base")"
mkdir "$tree"
cd "$tree"
safe config core.worktree "$tree"
safe reset -q --hard
printf 'gitdir: %s\\n' "$data" >.git
printf '%s\\n' "$tree/.git" >"$data/gitdir"
for folder in node_modules .venv venv vendor; do
  if [ -d "$workspace/$folder" ] && [ ! -e "$folder" ]; then
    ln -s "$workspace/$folder" "$folder"
    printf '/%s\\n' "$folder" >>"$data/info/exclude"
  fi
done
find "$(dirname "$tree")" -mindepth 2 -maxdepth 2 -path '*.git/owner-*' || :`;

/**
 * Takes what was changed in the work tree over into the workspace, merged with what changed there meanwhile: all of it
 * or nothing. Tells the outcome and the files, each followed by a NUL byte.
 */
export const APPLY_SCRIPT = `${PREAMBLE}
patch=$3 wanted=$4
export GIT_DIR="$data"
base=$(cat "$data/base")
cd "$tree"
# What a repository in here holds would be lost, which a tool may have made for a new part of the project.
find . -mindepth 2 -name .git -prune -exec rm -rf {} +
safe add -A .
result=$(safe write-tree)
files() { safe diff-tree -r -z --name-only --no-renames "$1" "$2"; }
give_up() {
  mkdir -p "$(dirname "$patch")"
  safe diff --binary --no-ext-diff --no-textconv "$base" "$result" >"$patch.new"
  mv "$patch.new" "$patch"
  printf '%s\\0' "$1"
}
if [ "$result" = "$(safe rev-parse "$base^{tree}")" ]; then printf 'no-changes\\0'; exit; fi
if [ "$wanted" != apply ]; then give_up not-applied; files "$base" "$result"; exit; fi
theirs=$(commit "$result" -p "$base")
for attempt in 1 2 3; do
  cd "$workspace"
  now=$(
    export GIT_INDEX_FILE="$data/workspace-index" GIT_WORK_TREE="$workspace"
    add_files && safe write-tree
  )
  cd "$tree"
  safe update-ref --no-deref HEAD "$theirs"
  safe reset -q --hard
  if ! safe -c user.name=tarn -c user.email=tarn@localhost merge -q --no-edit "$(commit "$now" -p "$base")" >&2; then
    give_up conflict
    safe diff -z --name-only --diff-filter=U
    exit
  fi
  merged=$(safe rev-parse 'HEAD^{tree}')
  cd "$workspace"
  # It refuses when a file changed since it was looked at.
  if GIT_INDEX_FILE="$data/workspace-index" GIT_WORK_TREE="$workspace" safe read-tree -m -u "$now" "$merged"; then
    printf 'applied\\0'
    files "$now" "$merged"
    exit
  fi
done
give_up not-applied
files "$base" "$result"`;

/** Saves what was changed in a work tree whose owner is gone, unless somebody else was faster to take it over. */
export const TAKE_OVER_SCRIPT = `set -eu
mv "$5" "$2.git/owner-$6"
# Nobody has worked there yet, or it was only still to be removed.
if [ ! -e "$2.git/gitdir" ] || [ -e "$3" ]; then exit 0; fi
rm -f "$2.git/index.lock"
${APPLY_SCRIPT}`;
