import { dirname, join, resolve } from "node:path";
import { foldedName } from "../base/folded-name.ts";
import { lstatIfPresent } from "../base/paths.ts";
import { ignoresCase, indexToCompare, git as inspect } from "../workspace/git/git.ts";
import { isSameFolder } from "../workspace/git/git-data.ts";
import { gitOk } from "../workspace/git/git-runner.ts";
import { gitDataOf, guardedEnvironment } from "../workspace/git/guarded-repository.ts";
import type { GitWriter } from "./git-writer.ts";

const IN_PROGRESS_REFS = ["MERGE_HEAD", "CHERRY_PICK_HEAD", "REVERT_HEAD"];
/** What a rebase keeps until it is over. Its ref stays behind for ever. */
const REBASE_FOLDERS = ["rebase-merge", "rebase-apply"];

/** Beyond that, looking at the whole folder is faster than looking for each path. */
const MOST_PLACES = 200;
/** How many paths a refusal names. */
const MAX_LISTED = 20;

/** The path of another worktree that has the branch checked out; null when none has. */
export async function otherWorktree(git: GitWriter, root: string, branch: string): Promise<string | null> {
  const worktrees = await worktreesOn(git, root, branch);
  return worktrees.find((worktree) => !isSameFolder(worktree, root)) ?? null;
}

/** The same, where the folder itself counts too. */
export async function checkedOutAt(git: GitWriter, root: string, branch: string): Promise<string | null> {
  return (await worktreesOn(git, root, branch))[0] ?? null;
}

async function worktreesOn(git: GitWriter, root: string, branch: string): Promise<string[]> {
  const env = await guardedEnvironment(root);
  const call = { argv: ["worktree", "list", "--porcelain", "-z"], cwd: root, env, whole: true, unasked: true };
  const found: string[] = [];
  let worktree: string | null = root;
  for (const field of gitOk(await git(call), "Checking worktrees").split("\0")) {
    if (field === `worktree ${env["GIT_COMMON_DIR"]}`) worktree = await mainWorktree(root);
    else if (field.startsWith("worktree ")) worktree = field.slice("worktree ".length);
    else if (field === `branch refs/heads/${branch}` && worktree) found.push(worktree);
  }
  return found;
}

/** Git takes the folder of its own data for the main worktree, and that is ours here. Null where the repository has none. */
async function mainWorktree(root: string): Promise<string | null> {
  const { commonDir, gitDir } = await gitDataOf(root);
  if (gitDir === commonDir) return root;
  const setting = (name: string, file: string) =>
    inspect(root, ["config", "--no-includes", "--file", join(commonDir, file), "--get", name], { codes: [1] });
  for (const file of ["config", "config.worktree"]) {
    if (!(await lstatIfPresent(join(commonDir, file)))) continue;
    if ((await setting("core.bare", file)).trim() === "true") return null;
    const named = (await setting("core.worktree", file)).trim();
    if (named) return resolve(commonDir, named);
  }
  return dirname(commonDir);
}

/** Why nothing may be merged into the person's folder now, as a sentence; null when nothing is in the middle there. */
export async function operationInProgress(git: GitWriter, root: string): Promise<string | null> {
  const call = { cwd: root, env: await guardedEnvironment(root), unasked: true };
  for (const ref of IN_PROGRESS_REFS) {
    const { exitCode } = await git({ ...call, argv: ["rev-parse", "-q", "--verify", ref] });
    if (exitCode === 0)
      return "A merge, rebase or cherry-pick is in progress in your folder. Finish or abort it, then try again.";
  }
  for (const name of REBASE_FOLDERS) {
    const path = gitOk(await git({ ...call, argv: ["rev-parse", "--git-path", name] }), "Checking your folder");
    if (await lstatIfPresent(resolve(root, path.trim())))
      return "A rebase is in progress in your folder. Finish or abort it, then try again.";
  }
  return null;
}

/**
 * What stands in the person's folder where these paths are to be written, sorted: files with uncommitted changes,
 * untracked and ignored ones, and what is a file or a folder where the other is to be.
 */
export async function obstructions(git: GitWriter, root: string, paths: readonly string[]): Promise<string[]> {
  if (paths.length === 0) return [];
  // There a name finds files of other spellings, and Git looks for this one only: it gets asked about all.
  const isCaseless = await ignoresCase(root);
  const key = isCaseless ? foldedName : (path: string) => path;
  const asked = new Set(paths.flatMap((path) => [path, ...parentsOf(path)]).map(key));
  const incoming = new Set(paths.map(key));
  const found = new Set<string>();
  const places = isCaseless || asked.size > MOST_PLACES ? ["."] : asked;
  await using index = await indexToCompare(root);
  const env = {
    ...(await guardedEnvironment(root)),
    ...(index && { GIT_INDEX_FILE: join(index.path, "index") }),
    GIT_LITERAL_PATHSPECS: "1",
    GIT_OPTIONAL_LOCKS: "0",
  };
  const argv = [
    "status",
    "--porcelain=v1",
    "-z",
    "--untracked-files=all",
    "--ignored=matching",
    "--no-renames",
    // Git would start another one in each submodule.
    "--ignore-submodules=dirty",
    "--",
  ];
  const call = { argv: [...argv, ...places], cwd: root, env, whole: true, unasked: true };
  for (const record of gitOk(await git(call), "Checking your folder").split("\0")) {
    const path = record.slice(3).replace(/\/$/, "");
    if (path === "") continue;
    if (asked.has(key(path)) || parentsOf(path).some((parent) => incoming.has(key(parent)))) found.add(path);
  }
  return [...found].sort();
}

/** Refuses an action for what stands in its way, `incoming` being what is to be written there. */
export function obstructedSentence(
  paths: readonly string[],
  { incoming, action }: { incoming: string; action: "merge" | "pull" },
): string {
  const [work, it] = paths.length === 1 ? ["work", "it"] : ["files", "them"];
  return `Your folder has uncommitted, untracked or ignored ${work} where ${incoming} go: ${pathList(paths)}. Commit or move ${it} aside, then ${action}. Nothing was changed.`;
}

/** As many paths as a sentence can name. */
export function pathList(paths: readonly string[]): string {
  const more = paths.length > MAX_LISTED ? ` and ${paths.length - MAX_LISTED} more` : "";
  return paths.slice(0, MAX_LISTED).join(", ") + more;
}

function parentsOf(path: string): string[] {
  const parts = path.split("/");
  return parts.slice(1).map((_, index) => parts.slice(0, index + 1).join("/"));
}
