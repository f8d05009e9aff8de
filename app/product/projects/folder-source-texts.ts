import type { FolderSyncRepo } from "#ipc/projects.ts";
import { counted } from "../shell/base/figure-texts.ts";

/** Where one repository stands against its remote, when that is worth a word. */
export function syncText(repo: FolderSyncRepo, isOneOfSeveral: boolean) {
  const { name, branch, upstream, ahead, behind, state } = repo;
  const start = `${isOneOfSeveral ? `${name}: ` : ""}${branch}`;
  const over = outdatedBranch(repo);
  if (over) {
    const end = over.reason === "merged" ? "was merged" : "is gone from its remote";
    return `${start} ${end}, and ${over.defaultBranch} has ${counted(over.behind, "newer commit")}`;
  }
  const standing = {
    behind: `${behind} behind`,
    ahead: `${ahead} ahead of`,
    diverged: `${ahead} ahead of and ${behind} behind`,
  };
  if (state !== "behind" && state !== "ahead" && state !== "diverged") return null;
  return `${start} is ${standing[state]} ${upstream}`;
}

/**
 * Set when the folder is still on a branch that has done its work, so that a thread would begin with old code. A branch
 * that was never pushed and has no commits of its own may just as well be new.
 */
export function outdatedBranch({ finished, upstream }: FolderSyncRepo): FolderSyncRepo["finished"] {
  const isOver = finished && finished.behind > 0 && (finished.reason === "deleted" || upstream !== null);
  return isOver ? finished : null;
}

export type FolderSourceText = {
  line: string;
  /** The first files that are changed in the folder alone. */
  paths: string[];
  /** How many others there are. */
  more: number;
};

/** What the person decides about in one repository. */
export function folderSourceText(repo: FolderSyncRepo, isOneOfSeveral: boolean): FolderSourceText {
  const { name, branch, upstream, ahead, behind, state, uncommitted } = repo;
  const changes = uncommitted && counted(uncommitted.count, "uncommitted change");
  const line =
    state === "diverged"
      ? `${branch} has ${counted(ahead, "commit")} that aren’t on ${upstream}, and ${upstream} has ` +
        `${counted(behind, "commit")} that aren’t in it${changes ? `, plus ${changes} in your folder:` : "."}`
      : `Your folder’s ${branch} is ${counted(behind, "commit")} behind ${upstream} and has ${changes}:`;
  const paths = uncommitted?.paths ?? [];
  return { line: isOneOfSeveral ? `${name}: ${line}` : line, paths, more: (uncommitted?.count ?? 0) - paths.length };
}
