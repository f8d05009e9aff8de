import { join } from "node:path";
import type { DirectoryDiffReply } from "#ipc/workspace.ts";
import { lstatIfPresent, mapConcurrent } from "../../base/paths.ts";
import { commitOf, remoteDefaultBranch } from "../git/branch-standing.ts";
import { git } from "../git/git.ts";
import { throwawayRepository } from "../git/throwaway-repository.ts";
import { isAtOrBelow } from "../repo-paths.ts";
import { uncommittedWork } from "./directory-status.ts";
import { FittingPatch } from "./fitting-patch.ts";

/** There is nothing to show, for the reason that its sentence gives. */
export class NoDirectoryDiff extends Error {}

export type DirectoryDiff = Omit<Extract<DirectoryDiffReply, { status: "ok" }>, "status">;

const MOST_UNTRACKED_FILES = 200;

/** The same patch whatever the person's settings say. */
const OPTIONS = [
  "--relative",
  "--no-color",
  "--no-renames",
  "--unified=3",
  "--submodule=short",
  "--src-prefix=a/",
  "--dst-prefix=b/",
];
const ENVIRONMENT = {
  GIT_LITERAL_PATHSPECS: "1",
  // Names that are not ASCII are shown as they are.
  GIT_CONFIG_PARAMETERS: "'core.quotepath'='false'",
};

/**
 * What is uncommitted in a folder, as one patch; what the branch adds to the main one when nothing is. It fails with
 * `NoDirectoryDiff` when there is neither.
 */
export async function directoryDiff(
  root: string,
  { maxChars, path = "." }: { maxChars: number; path?: string | undefined },
): Promise<DirectoryDiff> {
  const work = await uncommittedWork(root);
  if (!work)
    throw new NoDirectoryDiff("This folder is not a Git repository, so there is no record of what changed to review.");
  await using scratch = await throwawayRepository();
  const output = join(scratch.path, "patches");
  /** Git writes into a file, of which only what fits is read: a diff can be larger than the memory. */
  const diff = (revisions: string[], paths: string[], env = {}) =>
    git(root, ["diff", ...OPTIONS, `--output=${output}`, ...revisions, "--", ...paths], {
      env: { ...ENVIRONMENT, ...env },
    });

  const patch = new FittingPatch(maxChars);
  await diff([work.head ?? (await emptyTree(root))], [path]);
  await patch.take(output);

  const untracked = work.changes.filter(
    (change) => !change.tracked && (path === "." || isAtOrBelow(change.path, path)),
  );
  if (untracked.length > 0) {
    const env = scratch.environmentFor(root);
    await markAsNew(root, untracked.slice(0, MOST_UNTRACKED_FILES), env);
    await diff([], [], env);
    await patch.take(output);
    patch.truncated ||= untracked.length > MOST_UNTRACKED_FILES;
  }
  if (patch.text) return { patch: patch.text, scope: { kind: "uncommitted" }, truncated: patch.truncated };
  if (patch.truncated) throw new NoDirectoryDiff("The changes in this folder are too large to review at once.");

  const base = await mainBranch(root);
  const fork = base && (await git(root, ["merge-base", base, "HEAD"], { codes: [1, 128] })).trim();
  if (!fork || fork === work.head) throw new NoDirectoryDiff("There are no changes to review.");
  await diff([fork, "HEAD"], [path]);
  await patch.take(output);
  if (patch.truncated) throw new NoDirectoryDiff("This branch's changes are too large to review at once.");
  if (!patch.text) throw new NoDirectoryDiff("There are no changes to review.");
  return { patch: patch.text, scope: { kind: "branch", base }, truncated: false };
}

/** What stands in for the commit that a new repository lacks. Its id depends on how the repository names its objects. */
async function emptyTree(root: string): Promise<string> {
  return (await git(root, ["hash-object", "-t", "tree", "--stdin"], { input: "" })).trim();
}

/** Names files in the index of another repository as files to come, which makes them additions in its diff. */
async function markAsNew(root: string, files: readonly { path: string }[], repository: Record<string, string>) {
  const options = ["--intent-to-add", "--force", "--pathspec-from-file=-", "--pathspec-file-nul"];
  const env = { ...ENVIRONMENT, ...repository };
  for (let attempt = 1; ; attempt++) {
    const present = await mapConcurrent(
      files,
      16,
      async ({ path }) => (await lstatIfPresent(join(root, path))) && path,
    );
    try {
      await git(root, ["add", ...options], { env, input: present.filter((path) => path !== null).join("\0") });
      return;
    } catch (error) {
      // A file that went away since then fails the command, and an agent at work makes and removes files all the time.
      if (attempt === 3) throw error;
    }
  }
}

/** The branch that others start from. */
async function mainBranch(root: string): Promise<string | null> {
  const remote = await remoteDefaultBranch(root);
  if (remote) return remote;
  for (const name of ["main", "master"]) if (await commitOf(root, `refs/heads/${name}`)) return name;
  return null;
}
