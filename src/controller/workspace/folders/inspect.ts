import { readlinkSync } from "node:fs";
import { join } from "node:path";
import { TimeSlices } from "#lib/runtime/time-slices.ts";
import { lookAt, lstatIfPresent } from "../../base/paths.ts";
import type { Skipped } from "../records.ts";
import { SYMLINK_MODE } from "../records.ts";
import type { FolderContents } from "./folder-contents.ts";
import { assertMerged, readContents } from "./folder-contents.ts";
import { LinkTargets } from "./link-targets.ts";

const ARTIFACTS = ".artifacts";

/** What a copy of a repository takes and leaves. All lists are sorted. */
export type FolderInspection = {
  /** The files that Git tracks; in a plain folder, all. */
  tracked: string[];
  trackedCount: number;
  /** Further files, which the person chooses to copy or not. */
  untracked: string[];
  excluded: string[];
  artifactsDir: string | null;
  skipped: Skipped[];
  /** Other repositories below this one. */
  excludedRoots: string[];
  /** In a plain folder, its folders. */
  directories?: string[];
};

/** Looks at a checkout or a plain folder, without the repositories in it that are named. */
export async function inspectRepository(
  root: string,
  excludedRoots: readonly string[] = [],
): Promise<FolderInspection> {
  const contents = await readContents(root, excludedRoots);
  assertMerged(contents);
  const refused = await refusedLinks(root, contents);
  const tracked = [...contents.tracked.keys()].filter((path) => !refused.has(path)).sort();
  return {
    tracked,
    trackedCount: tracked.length,
    untracked: contents.untracked.filter((path) => !refused.has(path)),
    excluded: contents.excluded,
    artifactsDir: (await lstatIfPresent(join(root, ARTIFACTS))) ? ARTIFACTS : null,
    skipped: [...contents.skipped, ...refused.values()].sort((a, b) => (a.path < b.path ? -1 : 1)),
    excludedRoots: contents.excludedRoots,
    ...(contents.directories && { directories: contents.directories }),
  };
}

async function refusedLinks(
  root: string,
  { tracked, untracked, excludedRoots }: FolderContents,
): Promise<Map<string, Skipped>> {
  const refused = new Map<string, Skipped>();
  const files = new Map([...tracked, ...untracked.map((path) => [path, null] as const)]);
  const targets = new LinkTargets(files, excludedRoots);
  const slices = new TimeSlices();
  for (const [path, gitFile] of files) {
    if (gitFile && gitFile.mode !== SYMLINK_MODE) continue;
    await slices.pause();
    const full = join(root, path);
    if (!lookAt(full)?.isSymbolicLink()) continue;
    const reason = targets.problem(path, readlinkSync(full));
    if (reason) refused.set(path, { path, reason });
  }
  return refused;
}
