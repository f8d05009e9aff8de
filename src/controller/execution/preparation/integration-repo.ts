import { existsSync } from "node:fs";
import { join } from "node:path";
import type { ContainerTarget, DockerRunner } from "#sandbox/adapters/docker/runner.ts";
import { GLOBAL_GITIGNORE_CONTENT, PLAIN_FOLDER_GITIGNORE } from "#shared/workspace/global-gitignore.ts";

const INTEGRATION_REPO_TIMEOUT_MS = 10 * 60_000;
const OUTPUT_BYTES = 65_536;
const ERROR_LINES = 3;

const INTEGRATION_MARKER = "tarn-integration";
/** Where a repository is made, in the folder that each copy keeps for the application. */
const DRAFT = ".tarn/integration";
const INTEGRATION_EXCLUDES_HEADER = "# tarn-sandbox: global ignore rules";

/** The id that Git gives to an empty file. */
const EMPTY_BLOB = "e69de29bb2d1d6434b8b29ae775ad8c2e48c5391";

/**
 * Gets the copy's root, each line of the ignore rules, and on its standard input index entries for the files to track
 * although a rule ignores them. `git add -u` then brings them up to date, also where a folder or a link has taken the
 * place of one. Repositories within the copy are left out: Git keeps nothing of them, and fails over one without a commit.
 * A new repository gets its place only with its commit. The last line that it writes says whether it was made.
 */
const INTEGRATION_REPO_SCRIPT = `set -eu
cd "$1"
shift
git config --system --get-all safe.directory | grep -qxF '*' || git config --system --add safe.directory '*'
data=.git
if [ ! -e .git ]; then
  rm -rf ${DRAFT}
  trap 'rm -rf ${DRAFT}' EXIT
  git init -q ${DRAFT}
  data=${DRAFT}/.git
  export GIT_DIR="$PWD/$data" GIT_WORK_TREE="$PWD"
elif [ ! -e .git/${INTEGRATION_MARKER} ] && ! git rev-parse -q --verify HEAD >/dev/null; then
  echo 'The copy already has a Git repository with no commit, so implementer workers have nothing to start from.' >&2
  exit 3
fi
mkdir -p "$data/info"
grep -qsxF '${INTEGRATION_EXCLUDES_HEADER}' "$data/info/exclude" ||
  printf '%s\\n' '${INTEGRATION_EXCLUDES_HEADER}' "$@" >>"$data/info/exclude"
if git rev-parse -q --verify HEAD >/dev/null; then echo present; exit; fi
git update-index -z --index-info
git add -u .
git ls-files --others --exclude-standard | sed '/\\/"\\{0,1\\}$/d' | git update-index --add --remove --replace --stdin
git -c user.name=tarn -c user.email=tarn@localhost -c commit.gpgSign=false commit -q --no-verify --allow-empty \\
  -m 'tarn-sandbox: the copy when implementer workers started'
if [ "$data" != .git ]; then
  echo 'tarn-sandbox integration repository: implementer workers cut their worktrees from it.' >"$data/${INTEGRATION_MARKER}"
  mv "$data" .git
fi
echo created`;

/** Sees to it that the copy in a container has a Git repository, from which workers cut their work trees. */
export async function ensureIntegrationRepo(
  docker: DockerRunner,
  { endpoint, container }: ContainerTarget,
  tracked: readonly string[],
  root = "/workspace",
): Promise<"created" | "present"> {
  // Git tracks something in every project but a plain folder.
  const rules = tracked.length > 0 ? GLOBAL_GITIGNORE_CONTENT : PLAIN_FOLDER_GITIGNORE;
  const script = ["sh", "-c", INTEGRATION_REPO_SCRIPT, "sh", root, ...rules.trimEnd().split("\n")];
  const { code, stdout, stderr } = await docker(["--host", endpoint, "exec", "-i", container, ...script], {
    input: tracked.map((path) => `100644 ${EMPTY_BLOB}\t${path}\0`).join(""),
    timeoutMs: INTEGRATION_REPO_TIMEOUT_MS,
    maxBytes: OUTPUT_BYTES,
  });
  const outcome = stdout.trimEnd().split("\n").at(-1);
  if (code === 0 && (outcome === "created" || outcome === "present")) return outcome;
  const reason = stderr.trim().split("\n").slice(-ERROR_LINES).join(" ");
  throw new Error(reason || `Git could not prepare the copy for implementer workers (exit ${code}).`);
}

/** Whether the copy in this folder got such a repository before. */
export function integrationRepoPresent(hostPath: string | undefined): boolean {
  return hostPath !== undefined && existsSync(join(hostPath, ".git", INTEGRATION_MARKER));
}
