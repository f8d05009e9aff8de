import { hash } from "node:crypto";
import { mkdir, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { objectRoot } from "../files/object-root.ts";
import type { SourceRoot } from "../git/git.ts";
import { sourceRoot } from "../git/git.ts";
import type { Checkpoint } from "../records.ts";
import { PLAIN_FOLDER } from "../records.ts";
import { workspacePathOf } from "../repo-paths.ts";
import type { CopyPlanOptions, RepositoryPlan } from "./copy-plan.ts";
import { planCopy } from "./copy-plan.ts";
import type { CopiedFile } from "./folder-copy.ts";
import { FolderCopy } from "./folder-copy.ts";

const SOURCE_CHANGED = "The source folder changed while it was being copied. Try again.";
const MOST_SKIPPED = 1_000;

/** Lets a test change the source while it is being copied. */
export type CopyHooks = {
  /** Called when it is known what to copy. */
  onPlanned?: () => unknown;
  /** Called when all is copied and about to be compared with the source. */
  onCopied?: () => unknown;
};

export type CheckpointOptions = CopyPlanOptions & {
  /** Ends the copying at the next file, with its reason. */
  signal?: AbortSignal | undefined;
  /** An earlier copy of the folder. What is still the same is taken from it. */
  base?: { filesPath: string; checkpoint: Checkpoint } | null | undefined;
};

/**
 * Copies a project's folder into the empty folder `filesPath`, with the contents and a receipt beside that, and tells
 * what the copy started with. The source is only read. When it changes meanwhile, the copy catches up once.
 */
export async function createCheckpoint(
  source: string | SourceRoot,
  filesPath: string,
  hooks: CopyHooks | undefined,
  { signal, base, ...options }: CheckpointOptions,
): Promise<Checkpoint> {
  const { root } = typeof source === "string" ? await sourceRoot(source) : source;
  const objectsPath = objectRoot(filesPath);
  await mkdir(objectsPath);
  await using copy = new FolderCopy({
    filesPath,
    objectsPath,
    base: base ? { objectsPath: objectRoot(base.filesPath), checkpoint: base.checkpoint } : null,
    signal,
  });

  let plans = await planCopy(root, options);
  await hooks?.onPlanned?.();
  await copy.update(plans);
  for (let hasCaughtUp = false; ; hasCaughtUp = true) {
    await hooks?.onCopied?.();
    const now = await planCopy(root, options);
    const isSettled = await copy.update(now);
    if (isSettled && isDeepStrictEqual(now, plans)) break;
    if (hasCaughtUp) throw new Error(SOURCE_CHANGED);
    plans = now;
  }

  const checkpoint = toCheckpoint(plans, await copy.finish(plans));
  signal?.throwIfAborted();
  await writeFile(join(dirname(filesPath), "checkpoint.json"), JSON.stringify(checkpoint), { flag: "wx", mode: 0o600 });
  return checkpoint;
}

function toCheckpoint(plans: readonly RepositoryPlan[], copied: readonly CopiedFile[]): Checkpoint {
  const [root, ...repos] = plans;
  const skipped = [
    ...plans.flatMap(({ repo, skipped }) =>
      skipped.map(({ path, reason }) => ({ path: workspacePathOf(repo.dir, path), reason })),
    ),
    ...copied.flatMap(({ path, problem }) => (problem ? [{ path, reason: problem }] : [])),
  ];
  return {
    version: 1,
    ...root!.start,
    files: Object.fromEntries(
      copied.filter(({ version, isTracked }) => version || isTracked).map(({ path, version }) => [path, version]),
    ),
    gitBlobs: Object.fromEntries(copied.flatMap(({ path, blob }) => (blob ? [[path, blob]] : []))),
    excludedRoots: plans
      .flatMap(({ repo, excludedRoots }) => excludedRoots.map((path) => workspacePathOf(repo.dir, path)))
      .sort(),
    ...(root!.directories && { directories: root!.directories }),
    ...(plans.some(({ start }) => start.head !== PLAIN_FOLDER) && {
      untracked: copied
        .filter(({ version, isTracked }) => version && !isTracked)
        .map(({ path }) => path)
        .sort(),
    }),
    skipped: skipped.slice(0, MOST_SKIPPED),
    skippedCount: skipped.length,
    repos: repos.map(({ repo, start }) => ({ dir: repo.dir, ...start })),
  };
}

/** Tells one set of files from another. */
export function checkpointDigest({ files }: Pick<Checkpoint, "files">): string {
  const entries = Object.entries(files)
    .map(([path, version]) => (version ? [path, version.hash, version.mode] : [path, null]))
    .sort(([a], [b]) => (a! < b! ? -1 : 1));
  return hash("sha256", JSON.stringify(entries));
}
