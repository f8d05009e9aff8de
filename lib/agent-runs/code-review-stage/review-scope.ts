import { hash } from "node:crypto";
import { cutText } from "#shared/cut-text.ts";
import type { FileDiff } from "./diff-split.ts";
import { splitRepoDiff } from "./diff-split.ts";

/** How much of a patch stands in a reviewer's prompt. */
export const MAX_DIFF_CHARS = 200_000;

const LOCKFILE = /(?:^|\/)(?:package-lock\.json|pnpm-lock\.yaml|yarn\.lock)$/i;

/** The changes of one repository: its patch as reviewers see it, and the whole of it by file. */
export type RepoDiff = { repo: string; diff: string; files: FileDiff[] };

export function toRepoDiff(repo: string, patch: string): RepoDiff {
  const diff =
    patch.length > MAX_DIFF_CHARS
      ? `${cutText(patch, MAX_DIFF_CHARS)}\n\n[diff truncated at ${MAX_DIFF_CHARS} characters — use the complete file inventory and captured revisions to inspect omitted changes]`
      : patch;
  return { repo, diff, files: splitRepoDiff(patch) };
}

/** Names every changed file, also those that the shown patches leave out. */
export function describeReviewScope(diffs: readonly RepoDiff[]): string {
  const blocks = diffs.map(({ repo, files }) => [
    `Repo: ${repo}`,
    `Captured patch SHA-256: ${hash("sha256", files.map(({ diff }) => diff).join("\n"))}`,
    "Revision metadata unavailable; the captured patch is the scope authority.",
    "Complete changed-file inventory:",
    ...files.map(({ path }) => `- ${repo}/${path}`),
  ]);
  return blocks.map((lines) => lines.join("\n")).join("\n\n");
}

export function changedDependencyLockfiles(diffs: readonly RepoDiff[]): string[] {
  return diffs
    .flatMap(({ repo, files }) => files.filter(({ path }) => LOCKFILE.test(path)).map(({ path }) => `${repo}/${path}`))
    .sort();
}

/** The same for the same changes. */
export function fingerprintDiffs(diffs: readonly RepoDiff[]): string {
  const contents = diffs
    .toSorted((one, other) => one.repo.localeCompare(other.repo))
    .map(({ repo, files }) => [repo, ...files.flatMap(({ path, diff }) => [path, diff])].join("\n"));
  return `sha256:${hash("sha256", contents.join("\n---\n"))}`;
}
