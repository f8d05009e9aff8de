import { randomUUID } from "node:crypto";
import { rename, rm } from "node:fs/promises";
import { join } from "node:path";
import { z } from "zod";
import { confirmedApplyEntrySchema } from "#ipc/delivery.ts";
import type { ApplyPlanEntry } from "#ipc/workspace.ts";
import type { CommittedFiles } from "../storage/delivery/delivery-records.ts";
import type { Workspaces } from "../storage/workspaces.ts";
import { probeApplySide } from "../workspace/copies/apply-probe.ts";
import type { PreparedWorkspace } from "../workspace/files/files.ts";
import { objectRoot } from "../workspace/files/object-root.ts";
import type { Checkpoint, FileVersion } from "../workspace/records.ts";
import type { Applied } from "./apply.ts";
import { statCopy, streamCopyFile } from "./copy-files.ts";

type AppliedPlanEntry =
  | Exclude<ApplyPlanEntry, { category: "clean" }>
  | Pick<Extract<ApplyPlanEntry, { category: "clean" }>, "category" | "copyHash" | "path">;

type AppliedStart = {
  workspaces: Pick<Workspaces, "moveStart">;
  workspace: Pick<PreparedWorkspace, "hostPath" | "id">;
  /** The person's folder. */
  folderRoot: string;
  plan: readonly AppliedPlanEntry[];
  applied: Applied["applied"];
};

/** What has to be known to have a copy start from what was applied, when that could not be done right after it. */
export const appliedNoteSchema = z.object({
  kind: z.literal("applied"),
  workspaceId: z.string(),
  folderRoot: z.string(),
  entries: z.array(confirmedApplyEntrySchema),
});
export type AppliedNote = z.infer<typeof appliedNoteSchema>;

/** Does so later for as much of it as the folder still has. */
export async function startFromNote(
  { entries, folderRoot, workspaceId }: AppliedNote,
  workspaces: Pick<Workspaces, "get" | "moveStart" | "prepared">,
): Promise<void> {
  // Otherwise the copy is gone.
  if (!workspaces.prepared().includes(workspaceId)) return;
  const plan = entries.map((entry) => ({ ...entry, category: "clean" as const }));
  await startFromApplied({ workspaces, workspace: workspaces.get(workspaceId), folderRoot, plan, applied: entries });
}

/**
 * Has a copy count as its start what the person's folder has of its changes by now. What agents change in these files
 * later would otherwise look like a conflict with work of the person's.
 */
export async function startFromApplied(options: AppliedStart): Promise<void> {
  const { applied, folderRoot, plan, workspace, workspaces } = options;
  const isApplied = new Set(applied.map(({ path }) => path));
  const versions = new Map<string, FileVersion | null>();
  const objectsRoot = objectRoot(workspace.hostPath);
  for (const entry of plan) {
    const { category, path } = entry;
    let hash: string | null;
    if (category === "clean" && isApplied.has(path)) hash = entry.copyHash;
    else if (category === "already-applied") hash = await hashAt(workspace.hostPath, path);
    else continue;
    const found = statCopy(folderRoot, path).kind;
    if (hash === null && found === "absent") versions.set(path, null);
    const version =
      hash !== null && found === "file" && (await keepContent(folderRoot, path, { objectsRoot, expected: hash }));
    if (version) versions.set(path, version);
  }
  workspaces.moveStart(workspace.id, (checkpoint) => {
    const files = new Map(Object.entries(checkpoint.files));
    for (const [path, version] of versions) {
      if (version) files.set(path, version);
      else files.delete(path);
    }
    return { ...checkpoint, files: Object.fromEntries(files) };
  });
}

/**
 * Has a copy count as its start what it held when it was committed. Git may store other line ends, and a merged file would look
 * changed for ever.
 */
export async function startFromCommitted(
  checkpoint: Checkpoint,
  { copyRoot, objectsRoot }: { copyRoot: string; objectsRoot: string },
  committed: CommittedFiles,
): Promise<Checkpoint> {
  const files = new Map(Object.entries(checkpoint.files));
  const gitBlobs = new Map(Object.entries(checkpoint.gitBlobs));
  for (const [path, fingerprint] of Object.entries(committed)) {
    const version = files.get(path);
    const hash = fingerprint?.startsWith("file:") && fingerprint.slice("file:x:".length);
    if (!version || !hash || version.hash === hash || statCopy(copyRoot, path).kind !== "file") continue;
    const kept = await keepContent(copyRoot, path, { objectsRoot, expected: hash });
    if (!kept) continue;
    files.set(path, kept);
    gitBlobs.delete(path);
  }
  return { ...checkpoint, files: Object.fromEntries(files), gitBlobs: Object.fromEntries(gitBlobs) };
}

async function hashAt(root: string, path: string): Promise<string | null> {
  const probe = await probeApplySide(root, path);
  return probe.state === "file" ? probe.hash : null;
}

/** Keeps what a folder has there with the contents that the copy started with. Null when it is something else by now. */
async function keepContent(
  root: string,
  path: string,
  { expected, objectsRoot }: { expected: string; objectsRoot: string },
): Promise<FileVersion | null> {
  const draft = join(objectsRoot, `draft-${randomUUID()}`);
  const { hash, mode } = await streamCopyFile(root, path, draft, 0o600);
  if (hash !== expected) {
    await rm(draft);
    return null;
  }
  await rename(draft, join(objectsRoot, hash));
  return { hash, mode: mode & 0o777 };
}
