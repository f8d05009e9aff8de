import { hash } from "node:crypto";
import type { FolderSourceChoice } from "#ipc/threads.ts";
import { changedFiles } from "../files/changed-files.ts";
import type { CheckoutContents } from "../folders/folder-contents.ts";
import { readCheckout } from "../folders/folder-contents.ts";
import { hasGitData, mapRepositories } from "../folders/layout.ts";
import type { BranchStanding } from "../git/branch-standing.ts";
import { branchStanding } from "../git/branch-standing.ts";
import { git } from "../git/git.ts";
import type { Checkpoint, FolderLayout, RepoEntry } from "../records.ts";
import { PLAIN_FOLDER } from "../records.ts";

/** What a copy takes of a repository: a commit, or the folder as it is with all that is uncommitted. */
export type CopySource =
  | {
      kind: "commit";
      commit: string;
      /** The ref that the commit was found by; null with a detached HEAD. */
      ref: string | null;
      branch: string | null;
    }
  | { kind: "folder"; head: string; indexHash: string; branch: string | null };

export type CopySourceOptions = {
  /** Which side the person chose where their branch lacks commits of its upstream; the folder's unless they did. */
  choice?: FolderSourceChoice | null | undefined;
  includeUntracked: boolean;
  /** Takes the branch's commit in place of the folder as it is. */
  preferCommit?: boolean | undefined;
};

/** What a repository has to offer to a copy. */
export type RepositoryState = {
  standing: BranchStanding;
  contents: CheckoutContents;
  /** The tracked files that differ from the commit that is checked out. */
  changed: ReadonlySet<string>;
};

/** Reads a repository without the folders that are named. It must have a commit. */
export async function readRepository(
  { name, path }: Pick<RepoEntry, "name" | "path">,
  baseBranch: string | null | undefined,
  excludedRoots: readonly string[] = [],
): Promise<RepositoryState> {
  if (!hasGitData(path)) throw new Error(`Repository ${name} is no longer a Git checkout.`);
  const [standing, contents] = await Promise.all([branchStanding(path, baseBranch), readCheckout(path, excludedRoots)]);
  // Fails, since there is none.
  if (!standing.commit && !standing.upstream) await git(path, ["rev-parse", "--verify", "HEAD^{commit}"]);
  return { standing, contents, changed: await changedFiles(path, contents.index) };
}

/** Decides what a new copy of a repository takes. The person's uncommitted work stays out only when they chose so. */
export async function resolveCopySource(
  repo: Pick<RepoEntry, "name" | "path">,
  baseBranch: string | null | undefined,
  options: CopySourceOptions,
): Promise<CopySource> {
  return chooseSource(await readRepository(repo, baseBranch), options);
}

/** The decision alone. */
export function chooseSource(
  { standing, contents, changed }: RepositoryState,
  { choice, includeUntracked, preferCommit }: CopySourceOptions,
): CopySource {
  const { branch, isCheckedOut, commit, upstream, ahead, behind } = standing;
  const hasOwnWork = isCheckedOut && (changed.size > 0 || (includeUntracked && contents.untracked.length > 0));
  const isOnlyBehind = behind > 0 && ahead === 0;
  if (upstream && (!commit || (behind > 0 && choice === "origin") || (isOnlyBehind && !hasOwnWork)))
    return { kind: "commit", commit: upstream.commit, ref: upstream.ref, branch };
  if (hasOwnWork && !preferCommit) return { kind: "folder", head: commit!, indexHash: contents.index.hash, branch };
  return { kind: "commit", commit: commit!, ref: branch && `refs/heads/${branch}`, branch };
}

/**
 * Tells one state of a project's repositories from another: what a copy would take, without making it. Uncommitted
 * changes show only once they are staged.
 */
export async function readProjectSourceHead(
  { rootRepo, subRepos }: FolderLayout,
  baseBranch: string | null | undefined,
  options: Pick<CopySourceOptions, "includeUntracked">,
): Promise<string> {
  const heads = await mapRepositories([rootRepo, ...subRepos], async (repo) => {
    if (repo.kind === "folder") return { dir: repo.dir, head: PLAIN_FOLDER };
    const source = await resolveCopySource(repo, baseBranch, options);
    return {
      dir: repo.dir,
      head: source.kind === "commit" ? source.commit : folderHead(source.head, source.indexHash),
    };
  });
  return combinedHead(heads);
}

/** The same text for the source that a copy was made from. */
export function projectSourceHead(checkpoint: Pick<Checkpoint, "head" | "indexHash" | "repos">): string {
  return combinedHead(
    [{ dir: "", ...checkpoint }, ...checkpoint.repos].map(({ dir, head, indexHash }) => ({
      dir,
      head: indexHash === null ? head : folderHead(head, indexHash),
    })),
  );
}

function folderHead(head: string, indexHash: string): string {
  return hash("sha256", `${head}\0${indexHash}`);
}

function combinedHead(repositories: { dir: string; head: string }[]): string {
  if (repositories.length === 1) return repositories[0]!.head;
  return hash("sha256", JSON.stringify(repositories.sort((a, b) => (a.dir < b.dir ? -1 : 1))));
}

/** Names a project's source in images: by its repositories, and by its files where these were read. */
export function projectSourceKey(head: string, digest?: string): string {
  return digest === undefined ? head : hash("sha256", `${head}\0${digest}`);
}
