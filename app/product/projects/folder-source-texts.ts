import type { FolderSyncRepo } from "#ipc/projects.ts";
import { counted } from "../shell/base/figure-texts.ts";

/** Where one repository stands against its remote, when that is worth a word. */
export function syncText({ name, branch, upstream, ahead, behind, state }: FolderSyncRepo, isOneOfSeveral: boolean) {
  const standing = {
    behind: `${behind} behind`,
    ahead: `${ahead} ahead of`,
    diverged: `${ahead} ahead of and ${behind} behind`,
  };
  if (state !== "behind" && state !== "ahead" && state !== "diverged") return null;
  return `${isOneOfSeveral ? `${name}: ` : ""}${branch} is ${standing[state]} ${upstream}`;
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
