/*
 * Gathers what a person should know before a folder is copied: its env files and, for each
 * repository, how many files are tracked and untracked. Both searches run side by side, and a
 * failure in either rejects the whole result. The walk over the repositories takes the inspection
 * as a parameter, so other callers can collect something else with the same exclusions.
 */
import type { FolderPreflightRaw, FolderRepo } from "#ipc/projects.ts";
import { sentenceOf } from "../base/sentence-of.ts";
import { listEnvSources } from "../workspace/env-files/env-sources.ts";
import { inspectRepository } from "../workspace/folders/inspect.ts";
import { mapRepositories } from "../workspace/folders/layout.ts";
import type { FolderLayout, RepoEntry } from "../workspace/records.ts";

/**
 * Bounds the list, not the count: of 250 untracked files 200 are listed, untrackedCount stays 250
 * and untrackedTruncated is true. Exactly 200 is not truncated.
 */
const MAX_LISTED_UNTRACKED = 200;

/** Looks what a copy of the folder would take, without reading any file of it. */
export async function folderPreflight(
  layout: FolderLayout,
): Promise<Pick<FolderPreflightRaw, "layout" | "envFiles" | "envFilesTruncated">> {
  const [env, repos] = await Promise.all([listEnvSources(layout), inspectRepositories(layout, inspectNamed)]);
  return { layout: { kind: layout.kind, repos }, envFiles: env.files, envFilesTruncated: env.truncated };
}

type Inspect<Result> = (repo: RepoEntry, excludedRoots: readonly string[]) => Promise<Result>;

/** Inspects the folder's repositories, each without those inside it. One that can't be copied is a failure. */
export function inspectRepositories<Result>(
  { rootRepo, subRepos }: FolderLayout,
  inspect: Inspect<Result>,
): Promise<Result[]> {
  const dirs = subRepos.map(({ dir }) => dir);
  // Only the root repository leaves out the others' folders, so their files don't count as its
  // own.
  return mapRepositories([rootRepo, ...subRepos], (repo) => inspect(repo, repo === rootRepo ? dirs : []));
}

async function inspectNamed(
  { path, dir, name, kind, writable, branch, remoteHost }: RepoEntry,
  excludedRoots: readonly string[],
): Promise<FolderRepo> {
  try {
    const { trackedCount, untracked } = await inspectRepository(path, excludedRoots);
    return {
      dir,
      name,
      kind,
      writable,
      branch,
      remoteHost,
      trackedCount,
      untrackedCount: untracked.length,
      untracked: untracked.slice(0, MAX_LISTED_UNTRACKED),
      untrackedTruncated: untracked.length > MAX_LISTED_UNTRACKED,
    };
  } catch (error) {
    // Names the repository, since the caller gets one error for all of them.
    throw new Error(`${name}: ${sentenceOf(error, "The repository could not be inspected.")}`, { cause: error });
  }
}
