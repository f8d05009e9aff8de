/*
 * Joins the plans of a copy and the outcome of its files into one checkpoint. The first plan has
 * to be that of the root folder: its start gives the top-level fields, and the later plans become
 * `repos`. Paths from plans get their repository's folder in front, while those of copied files
 * are used as they stand.
 */
import type { Checkpoint } from "../records.ts";
import { PLAIN_FOLDER } from "../records.ts";
import { workspacePathOf } from "../repo-paths.ts";
import type { RepositoryPlan } from "./copy-plan.ts";
import type { CopiedFile } from "./folder-copy.ts";

/**
 * Cuts the list but not the count: 1,200 skipped paths give 1,000 entries and a `skippedCount` of
 * 1200.
 */
const MOST_SKIPPED = 1_000;

/** What a copy started with, by what was planned and what became of each file. */
export function toCheckpoint(plans: readonly RepositoryPlan[], copied: readonly CopiedFile[]): Checkpoint {
  const [root, ...repos] = plans;
  const skipped = [
    ...plans.flatMap(({ repo, skipped }) =>
      skipped.map(({ path, reason }) => ({ path: workspacePathOf(repo.dir, path), reason })),
    ),
    ...copied.flatMap(({ path, problem }) => (problem ? [{ path, reason: problem }] : [])),
  ];
  // A tracked file without a version stays in `files` with that empty version, while an untracked
  // one is left out.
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
