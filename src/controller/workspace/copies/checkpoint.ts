import { hash } from "node:crypto";
import { mkdir } from "node:fs/promises";
import { isDeepStrictEqual } from "node:util";
import { objectRoot } from "../files/object-root.ts";
import type { SourceRoot } from "../git/git.ts";
import { sourceRoot } from "../git/git.ts";
import type { Checkpoint } from "../records.ts";
import type { CopyPlanOptions, RepositoryPlan } from "./copy-plan.ts";
import { planCopy } from "./copy-plan.ts";
import { toCheckpoint } from "./copy-receipt.ts";
import { FolderCopy, isGitTracked } from "./folder-copy.ts";
import { isUnchangedSource } from "./unchanged-source.ts";

const SOURCE_CHANGED = "The source folder changed while it was being copied. Try again.";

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
  /** Copies nothing when that copy holds all just as it is, and gives its own checkpoint. */
  unlessSame?: boolean;
};

/**
 * Copies a project's folder into the empty folder `filesPath`, with the contents beside that, and tells what the copy
 * started with. The source is only read. When it changes meanwhile, the copy catches up once. What Git does not track may
 * go on changing: that is copied as it is at some time.
 */
export async function createCheckpoint(
  source: string | SourceRoot,
  filesPath: string,
  hooks: CopyHooks | undefined,
  { signal, base, unlessSame, ...options }: CheckpointOptions,
): Promise<Checkpoint> {
  const { root } = typeof source === "string" ? await sourceRoot(source) : source;
  let plans = await planCopy(root, options);
  if (base && unlessSame && (await isUnchangedSource(root, plans, base))) return base.checkpoint;
  const objectsPath = objectRoot(filesPath);
  await mkdir(objectsPath);
  await using copy = new FolderCopy({
    filesPath,
    objectsPath,
    base: base ? { objectsPath: objectRoot(base.filesPath), checkpoint: base.checkpoint } : null,
    signal,
  });

  await hooks?.onPlanned?.();
  await copy.update(plans);
  for (let hasCaughtUp = false; ; hasCaughtUp = true) {
    await hooks?.onCopied?.();
    const now = await planCopy(root, options);
    const [unsettled] = await copy.update(now, { isLast: hasCaughtUp });
    const isSame = isDeepStrictEqual(now, plans);
    if (hasCaughtUp && unsettled !== undefined)
      throw new Error(
        `${unsettled} changed again and again while the folder was copied. Try again when nothing writes it.`,
      );
    if (hasCaughtUp && !isSame && !isDeepStrictEqual(now.map(gitPart), plans.map(gitPart)))
      throw new Error(SOURCE_CHANGED);
    plans = now;
    if (hasCaughtUp || (isSame && unsettled === undefined)) break;
  }

  const checkpoint = toCheckpoint(plans, await copy.finish(plans));
  signal?.throwIfAborted();
  return checkpoint;
}

/** What has to be of one moment. */
function gitPart(plan: RepositoryPlan) {
  return { repo: plan.repo, start: plan.start, files: plan.files.filter((file) => isGitTracked(plan, file)) };
}

/** Tells one set of files from another. */
export function checkpointDigest({ files }: Pick<Checkpoint, "files">): string {
  const entries = Object.entries(files)
    .map(([path, version]) => (version ? [path, version.hash, version.mode] : [path, null]))
    .sort(([a], [b]) => (a! < b! ? -1 : 1));
  return hash("sha256", JSON.stringify(entries));
}
