import { renameSync } from "node:fs";
import { mkdtempDisposable } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { inPinnedFolder } from "#lib/runtime/pinned-folder.ts";
import { readCommit } from "../workspace/git/git-files.ts";
import { SYMLINK_MODE } from "../workspace/records.ts";
import type { CheckpointMove } from "./checkpoint-move.ts";
import { takeOut } from "./checkpoint-move.ts";
import { ensureParents } from "./copy-files.ts";
import type { Fingerprints } from "./fingerprints.ts";
import { currentFingerprint, fileFingerprint } from "./fingerprints.ts";
import { Landing } from "./landing.ts";

export type HookChanges = Omit<CheckpointMove, "to"> & {
  sha: string;
  /** What the hooks changed in the commit. */
  paths: readonly string[];
  /** What the copy looked like when it was committed. */
  fingerprints: Fingerprints;
};

/**
 * Brings what the person's hooks made of a commit's files into the copy, as it comes into a folder where somebody commits by
 * hand. What an agent has changed since stays as it is. Answers what the others look like now.
 */
export async function bringHookChanges(options: HookChanges): Promise<Fingerprints> {
  const { checkpoint, copyRoot, fingerprints, paths, repoRoot, scratchRoot, sha } = options;
  const { files } = await readCommit(repoRoot, sha);
  const wanted = paths.filter((path) => files.has(path));
  await using folder = await mkdtempDisposable(join(scratchRoot, "files-"));
  const taken = await takeOut({ ...options, files, wanted, known: checkpoint, folder: folder.path });
  const brought: Fingerprints = {};
  for (const { path, version } of taken) {
    const committed = fingerprints[path] ?? null;
    if (!version || version.mode === SYMLINK_MODE) continue;
    if ((await currentFingerprint(copyRoot, path, committed)) !== committed) continue;
    ensureParents(copyRoot, path);
    const file = join(Landing.newFiles(folder.path), path);
    inPinnedFolder(copyRoot, dirname(path), () => renameSync(file, basename(path)));
    brought[path] = fileFingerprint(version.hash, version.mode);
  }
  return brought;
}
