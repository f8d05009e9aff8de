import { join } from "node:path";
import type { ChangeStatus, DirectoryThreadStatus } from "#ipc/workspace.ts";
import { WORKSPACE_LIST_LIMITS } from "#ipc/workspace.ts";
import { lstatIfPresent, mapConcurrent } from "../../base/paths.ts";
import { git } from "../git/git.ts";

type GitStatus = NonNullable<DirectoryThreadStatus["git"]>;

export type UncommittedChange = {
  path: string;
  status: ChangeStatus;
  staged: boolean;
  /** Whether Git knows the file at all. */
  tracked: boolean;
};

/** All that is uncommitted in a folder, sorted by path, and where its checkout stands. */
export type UncommittedWork = Pick<GitStatus, "branch" | "head" | "upstream" | "conflicted"> & {
  changes: UncommittedChange[];
  /** The repositories in it that Git doesn't track; their files are not among the changes. */
  repositories: string[];
};

/** The Git status of a folder that a thread works in; null when the folder is in no checkout. */
export async function directoryStatus(root: string): Promise<GitStatus | null> {
  const work = await uncommittedWork(root);
  if (!work) return null;
  const { directoryChanges, conflicted } = WORKSPACE_LIST_LIMITS;
  const listed = work.changes.slice(0, directoryChanges).map(({ path, status, staged }) => ({ path, status, staged }));
  return {
    branch: work.branch,
    head: work.head,
    upstream: work.upstream,
    files: await withSizes(root, listed),
    truncated: work.changes.length > directoryChanges,
    conflicted: work.conflicted.slice(0, conflicted),
  };
}

/** Adds how large the files are now. */
export function withSizes<Change extends { path: string; status: ChangeStatus }>(
  root: string,
  changes: readonly Change[],
): Promise<(Change & { size?: number })[]> {
  return mapConcurrent(changes, 16, async (change) => {
    const found = change.status === "deleted" ? null : await lstatIfPresent(join(root, change.path));
    return { ...change, ...(found?.isFile() && { size: found.size }) };
  });
}

/** Reads what is uncommitted in a folder, or at one path in it; null when the folder is in no checkout. */
export async function uncommittedWork(root: string, path = "."): Promise<UncommittedWork | null> {
  const prefix = await prefixInCheckout(root);
  if (prefix === null) return null;
  const options = ["--porcelain=v2", "--branch", "-z", "--untracked-files=all", "--no-renames"];
  const output = await git(root, ["status", ...options, "--", path], { env: { GIT_LITERAL_PATHSPECS: "1" } });
  return parseStatus(output, prefix);
}

export async function isInCheckout(folder: string): Promise<boolean> {
  return (await prefixInCheckout(folder)) !== null;
}

/** The path of a folder in the checkout that it belongs to, empty or ending in "/"; null when there is none. */
export async function prefixInCheckout(folder: string): Promise<string | null> {
  const output = await git(folder, ["rev-parse", "--is-inside-work-tree", "--show-prefix"], { codes: [128] });
  const [, prefix] = /^true\n(.*)\n$/s.exec(output) ?? [];
  return prefix ?? null;
}

const HEADER = /^# branch\.(\S+) (.*)$/s;
const ENTRY = /^(?:1 (?<sides>..) (?:\S+ ){6}|u (?<conflict>..) (?:\S+ ){8}|\? )(?<path>.*)$/s;

function parseStatus(output: string, prefix: string): UncommittedWork {
  const headers = new Map<string, string>();
  const changes = new Map<string, UncommittedChange>();
  const conflicted: string[] = [];
  const repositories: string[] = [];
  for (const record of output.split("\0")) {
    const [, header, value] = HEADER.exec(record) ?? [];
    if (header) headers.set(header, value!);
    const { sides, conflict, path: fullPath } = ENTRY.exec(record)?.groups ?? {};
    // Staged as new and removed since: neither the commit nor the folder has the file.
    if (!fullPath || sides === "AD") continue;

    const path = fullPath.slice(prefix.length);
    if (path.endsWith("/")) {
      repositories.push(path.slice(0, -1));
      continue;
    }
    if (conflict) conflicted.push(path);
    const removed = changes.get(path);
    if (removed) {
      // Taken out of the index, but still there.
      removed.status = "modified";
      continue;
    }
    const letters = sides ?? conflict ?? "A";
    changes.set(path, {
      path,
      status: letters.includes("D") ? "deleted" : letters.includes("A") ? "added" : "modified",
      staged: sides !== undefined && !sides.startsWith("."),
      tracked: letters !== "A",
    });
  }

  const known = (header: string, none: string) => {
    const value = headers.get(header);
    return value === undefined || value === none ? null : value;
  };
  // Absent when the upstream is gone.
  const [ahead, behind] =
    headers
      .get("ab")
      ?.split(" ")
      .map((count) => Math.abs(Number(count))) ?? [];
  return {
    branch: known("head", "(detached)"),
    head: known("oid", "(initial)"),
    upstream: ahead === undefined ? null : { name: headers.get("upstream")!, ahead, behind: behind! },
    conflicted: conflicted.sort(),
    changes: [...changes.values()].sort((a, b) => (a.path < b.path ? -1 : 1)),
    repositories,
  };
}
