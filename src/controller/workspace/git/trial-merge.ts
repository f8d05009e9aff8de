import { mkdtempDisposable } from "node:fs/promises";
import { join } from "node:path";
import { git, repositoryLayout } from "./git.ts";
import { records } from "./git-files.ts";
import { gitScratch } from "./git-scratch.ts";
import { Remembered } from "./remembered.ts";

export type TrialMerge = {
  /** The tree that the merge gives, with marks where it has conflicts. */
  tree: string;
  conflicted: string[];
};

const merges = new Remembered<TrialMerge | null>();
const answers = new Remembered<boolean>();

/**
 * Asks Git what a merge of two commits would give, without writing anything into the repository. Null where it can't tell:
 * before its version 2.38, or when they have no commit in common.
 */
export function trialMerge(root: string, ours: string, theirs: string): Promise<TrialMerge | null> {
  return merges.get([ours, theirs], async () => {
    const { commonDir } = await repositoryLayout(root);
    await using objects = await mkdtempDisposable(join(gitScratch(), "merge-"));
    const alternate = join(commonDir, "objects").replace(/["\\]/g, "\\$&");
    const env = { GIT_OBJECT_DIRECTORY: objects.path, GIT_ALTERNATE_OBJECT_DIRECTORIES: `"${alternate}"` };
    const argv = ["merge-tree", "--write-tree", "-z", "--name-only", "--no-messages", ours, theirs];
    // It ends with 1 where there are conflicts.
    const [tree, ...conflicted] = records(await git(root, argv, { codes: [1, 128, 129], env }));
    return tree ? { tree, conflicted } : null;
  });
}

/** How many commits are looked at for one that holds a branch's work, among those that changed the same files. */
const MOST_COMMITS = 20;
/** How many files can be named in a command. */
const MOST_PATHS = 1_000;

/**
 * Whether all that a branch has done came into another one: merged, squashed into a commit of its own, or done there too. What
 * happened to it there since does not count.
 */
export function hasAllOf(root: string, target: string, tip: string): Promise<boolean> {
  return answers.get([target, tip], () => looksForAll(root, target, tip));
}

async function looksForAll(root: string, target: string, tip: string): Promise<boolean> {
  const common = (await git(root, ["merge-base", target, tip], { codes: [1, 128] })).trim();
  if (common === tip) return true;
  // Where nothing else was done, its commits are just not there yet.
  if (!common || common === target || (await trialMerge(root, target, tip)) === null) return false;
  const names = await git(root, ["diff-tree", "-r", "--name-only", "-z", "--no-renames", common, tip]);
  const paths = [...records(names)].slice(0, MOST_PATHS);
  const argv = ["rev-list", "--first-parent", `--max-count=${MOST_COMMITS}`, `${common}..${target}`, "--", ...paths];
  const listing = await git(root, argv, { env: { GIT_LITERAL_PATHSPECS: "1" } });
  for (const commit of [target, ...listing.split("\n").filter(Boolean)]) {
    const merge = await trialMerge(root, commit, tip);
    if (merge?.conflicted.length !== 0) continue;
    if ((await git(root, ["rev-parse", `${commit}^{tree}`])).trim() === merge.tree) return true;
  }
  return false;
}
