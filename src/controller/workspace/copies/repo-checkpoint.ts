import type { ListedChanges } from "../files/changes.ts";
import type { Checkpoint } from "../records.ts";
import { PLAIN_FOLDER } from "../records.ts";
import { isAtOrBelow, pathInRepo, repoDirOf, workspacePathOf } from "../repo-paths.ts";

/** The repositories that a thread's work can be delivered to, the folder's own first. */
export function writableRepoDirs({ head, repos }: Pick<Checkpoint, "head" | "repos">): string[] {
  const dirs = repos.map(({ dir }) => dir).sort();
  return head === PLAIN_FOLDER ? dirs : ["", ...dirs];
}

/** The changes of a copy that lie in one of its repositories, by their paths there. */
export function repoChanges(changes: ListedChanges, dir: string, excludedRoots: readonly string[]): ListedChanges {
  const files = changes.files.flatMap((file) => {
    const isInside = dir
      ? file.path.startsWith(`${dir}/`)
      : !excludedRoots.some((root) => isAtOrBelow(file.path, root));
    return isInside ? [{ ...file, path: pathInRepo(dir, file.path) }] : [];
  });
  const counts = { added: 0, modified: 0, deleted: 0, total: files.length };
  for (const { status } of files) counts[status]++;
  return {
    ...changes,
    files,
    counts,
    // What the whole list has no room for may lie in any of them.
    truncated: changes.truncated || changes.files.length < changes.counts.total,
  };
}

/**
 * The changes that lie in no repository, and so are brought home file by file. Null when the folder itself is a
 * repository, where each lies in one.
 */
export function changesBeside(
  { head, repos }: Pick<Checkpoint, "head" | "repos">,
  changes: ListedChanges,
): ListedChanges | null {
  if (head !== PLAIN_FOLDER) return null;
  const dirs = repos.map(({ dir }) => dir);
  return dirs.length === 0 ? changes : repoChanges(changes, "", dirs);
}

/** What a copy started with in one of its repositories, as if it were the copy of that alone. */
export function repoCheckpoint(checkpoint: Checkpoint, dir: string): Checkpoint {
  const { repos, directories, untracked, skipped } = checkpoint;
  if (dir === "" && repos.length === 0) return checkpoint;
  const start = dir === "" ? checkpoint : repos.find((repo) => repo.dir === dir);
  if (!start) throw new Error(`Repository ${dir} was not copied into this thread.`);

  const dirs = repos.map((repo) => repo.dir);
  const inRepo = (path: string) => (repoDirOf(dirs, path) === dir ? [pathInRepo(dir, path)] : []);
  const byPath = <Value>(record: Record<string, Value>) =>
    Object.fromEntries(
      Object.entries(record).flatMap(([path, value]) => inRepo(path).map((inside) => [inside, value])),
    );
  const skippedThere = skipped.flatMap(({ path, reason }) => inRepo(path).map((inside) => ({ path: inside, reason })));
  const excludedRoots = checkpoint.excludedRoots.flatMap(inRepo);
  return {
    version: checkpoint.version,
    ...startOf(start),
    files: byPath(checkpoint.files),
    gitBlobs: byPath(checkpoint.gitBlobs),
    excludedRoots: dir === "" ? [...new Set([...excludedRoots, ...dirs])].sort() : excludedRoots,
    ...(directories && { directories: directories.flatMap(inRepo) }),
    ...(untracked && { untracked: untracked.flatMap(inRepo) }),
    skipped: skippedThere,
    skippedCount: skippedThere.length,
    repos: [],
  };
}

/** The reverse of `repoCheckpoint`, with the commit and the files that delivery moved that repository's start to. */
export function replaceRepoCheckpoint(checkpoint: Checkpoint, dir: string, updated: Checkpoint): Checkpoint {
  const { repos, untracked } = checkpoint;
  if (dir === "" && repos.length === 0) return updated;
  const dirs = repos.map((repo) => repo.dir);
  const isElsewhere = (path: string) => repoDirOf(dirs, path) !== dir;
  const byPath = <Value>(whole: Record<string, Value>, moved: Record<string, Value>) =>
    Object.fromEntries([
      ...Object.entries(whole).filter(([path]) => isElsewhere(path)),
      ...Object.entries(moved).map(([path, value]) => [workspacePathOf(dir, path), value] as const),
    ]);
  const paths = (updated.untracked ?? []).map((path) => workspacePathOf(dir, path));
  return {
    ...checkpoint,
    ...(dir === "" && startOf(updated)),
    files: byPath(checkpoint.files, updated.files),
    gitBlobs: byPath(checkpoint.gitBlobs, updated.gitBlobs),
    ...(untracked && { untracked: [...untracked.filter(isElsewhere), ...paths].sort() }),
    repos: repos.map((repo) => (repo.dir === dir ? { dir, ...startOf(updated) } : repo)),
  };
}

type Start = Omit<Checkpoint["repos"][number], "dir">;

function startOf({ head, indexHash, baseBranch, sourceRef }: Start): Start {
  return {
    head,
    indexHash,
    ...(baseBranch !== undefined && { baseBranch }),
    ...(sourceRef !== undefined && { sourceRef }),
  };
}
