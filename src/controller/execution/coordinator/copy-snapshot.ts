import { join } from "node:path";
import { countLines } from "#shared/workspace/line-counts.ts";
import { lstatIfPresent } from "../../base/paths.ts";
import { copyChanges, firstChanges } from "../../workspace/files/changes.ts";
import { copyFileDiff, currentSide } from "../../workspace/files/file-diff.ts";
import type { Checkpoint } from "../../workspace/records.ts";
import type { FileChange } from "./work-tree-snapshot.ts";

/** In characters, of the files that are kept. With more of them a run goes without the list. */
const MOST_KEPT = 50_000_000;
const KINDS = { added: "create", modified: "modify", deleted: "delete" } as const;

export type Copy = { hostPath: string; checkpoint: Checkpoint };

/** One that had changed before: its beginning is no longer what a run found. */
type KeptFile = { stamp: string; side: Awaited<ReturnType<typeof currentSide>> };
export type CopySnapshot = Copy & { kept: ReadonlyMap<string, KeptFile> };

/** What a thread's copy holds now. Null when too much of it has changed since its beginning. */
export async function snapshotCopy(copy: Copy, signal: AbortSignal): Promise<CopySnapshot | null> {
  const paths = await changedPaths(copy);
  const kept = new Map<string, KeptFile>();
  let length = 0;
  for (const path of paths ?? []) {
    signal.throwIfAborted();
    const stamp = await stampOf(copy, path);
    const side = await currentSide(copy.hostPath, path);
    length += textOf(side)?.length ?? 0;
    if (length > MOST_KEPT) return null;
    kept.set(path, { stamp, side });
  }
  return paths && { ...copy, kept };
}

/** What is different in the copy now. */
export async function copyChangesSince(snapshot: CopySnapshot, signal: AbortSignal): Promise<FileChange[] | null> {
  const paths = await changedPaths(snapshot);
  if (!paths) return null;
  const changes: FileChange[] = [];
  for (const path of new Set([...snapshot.kept.keys(), ...paths].sort())) {
    signal.throwIfAborted();
    const kept = snapshot.kept.get(path);
    const change = kept ? await changeOf(snapshot, path, kept) : await firstChangeOf(snapshot, path);
    if (change) changes.push(change);
  }
  return changes;
}

async function changedPaths({ hostPath, checkpoint }: Copy): Promise<string[] | null> {
  const { files, truncated } = await firstChanges(hostPath, await copyChanges(hostPath, checkpoint));
  return truncated ? null : files.map(({ path }) => path);
}

async function firstChangeOf({ hostPath, checkpoint }: Copy, path: string): Promise<FileChange | null> {
  const diff = await copyFileDiff(hostPath, checkpoint, path);
  if (!("status" in diff)) return null;
  const lines = diff.kind === "text" ? countLines(diff.oldContent ?? "", diff.newContent ?? "") : NO_LINES;
  return { path, kind: KINDS[diff.status], ...lines };
}

async function changeOf(copy: Copy, path: string, { stamp, side: before }: KeptFile): Promise<FileChange | null> {
  if ((await stampOf(copy, path)) === stamp) return null;
  const after = await currentSide(copy.hostPath, path);
  if (!before && !after) return null;
  const [oldText, newText] = [textOf(before), textOf(after)];
  if (oldText !== null && oldText === newText && before?.mode === after?.mode) return null;
  const lines = countLines(oldText ?? "", newText ?? "");
  return { path, kind: !before ? "create" : after ? "modify" : "delete", ...lines };
}

const NO_LINES = { additions: 0, deletions: 0 };

/** Null for no file and for one that is no text. */
function textOf(side: KeptFile["side"]): string | null {
  return typeof side?.content === "object" ? side.content.text : null;
}

/** The same as long as nobody writes there. */
async function stampOf({ hostPath }: Copy, path: string): Promise<string> {
  const found = await lstatIfPresent(join(hostPath, path));
  return found ? [found.ino, found.size, found.mtimeMs, found.ctimeMs].join() : "";
}
