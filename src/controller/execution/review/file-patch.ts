import { formatPatch, OMIT_HEADERS, structuredPatch } from "diff";
import type { WorkspaceFileDiff } from "#ipc/workspace.ts";

/** A file that differs in more lines than these is shown as replaced: a closer look would hold up everything else. */
const MOST_EDITS = 5_000;

/** The part of a patch that only says something about a file. */
export function headerOnly(path: string, note: string): string {
  return `diff --git a/${path} b/${path}\n[${note}]`;
}

/** A changed file as its part of a patch; null for one that has not changed after all. */
export function patchFor(diff: WorkspaceFileDiff): string | null {
  if (!("path" in diff)) return null;
  const { path, status } = diff;
  const before = status === "added" ? "/dev/null" : `a/${path}`;
  const after = status === "deleted" ? "/dev/null" : `b/${path}`;
  const lines = [`diff --git a/${path} b/${path}`];
  const sides = [`--- ${before}`, `+++ ${after}`];
  if (diff.kind === "binary") lines.push(`Binary files ${before} and ${after} differ`);
  else if (diff.kind !== "text") lines.push(...sides, "[file too large to include; inspect it in the workspace]");
  else if (diff.change)
    lines.push(`[${diff.change === "mode" ? "permissions" : "file type"} changed; content identical]`);
  else {
    if (status === "added") lines.push("new file mode 100644");
    if (status === "deleted") lines.push("deleted file mode 100644");
    lines.push(...sides, ...hunks(diff.oldContent ?? "", diff.newContent ?? ""));
  }
  return lines.join("\n");
}

function hunks(before: string, after: string): string[] {
  const whole = (from: string, to: string) => structuredPatch("", "", from, to);
  const patches =
    before && after
      ? [structuredPatch("", "", before, after, "", "", { context: 3, maxEditLength: MOST_EDITS })]
      : [whole(before, after)];
  return patches
    .flatMap((patch) => patch ?? [whole(before, ""), whole("", after)])
    .map((patch) => formatPatch(patch, OMIT_HEADERS).replace(/\n$/, ""))
    .filter(Boolean);
}
