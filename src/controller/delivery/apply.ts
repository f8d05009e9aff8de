import { hash, randomBytes } from "node:crypto";
import { readdirSync, renameSync, rmdirSync, rmSync } from "node:fs";
import { mkdir, open, rm } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { z } from "zod";
import type { ApplyResult, ConfirmedApplyEntry } from "#ipc/delivery.ts";
import { confirmedApplyEntrySchema } from "#ipc/delivery.ts";
import type { ApplyPlanEntry } from "#ipc/workspace.ts";
import { inPinnedFolder } from "#lib/runtime/pinned-folder.ts";
import { cutText } from "#shared/cut-text.ts";
import { lstatIfPresent, mapConcurrent, syncDirectory } from "../base/paths.ts";
import { sentenceOf } from "../base/sentence-of.ts";
import { matchesVersion, probeApplySide } from "../workspace/copies/apply-probe.ts";
import { startingVersion } from "../workspace/files/changes.ts";
import type { Checkpoint } from "../workspace/records.ts";
import { fileVersionSchema } from "../workspace/records.ts";
import { ensureParents, statCopy, streamCopyFile } from "./copy-files.ts";
import { Unfinished } from "./unfinished.ts";

export type ApplyRequest = {
  /** The person's folder, which has no repository. */
  folderRoot: string;
  /** The thread's copy of it. */
  copyRoot: string;
  /** What the copy started with. */
  checkpoint: Pick<Checkpoint, "files">;
  /** As it was just made. */
  plan: readonly ApplyPlanEntry[];
  confirmed: readonly ConfirmedApplyEntry[];
  /** The folder of ours in which this leaves a note while it writes, links resolved. */
  scratchRoot: string;
};

export type Applied = Pick<ApplyResult, "applied" | "skipped">;

/** What has to be known to go on with an apply that was killed. */
export const applyNoteSchema = z.object({
  kind: z.literal("apply"),
  folderRoot: z.string(),
  copyRoot: z.string(),
  /** Part of the name of the folder that holds the new files until then. */
  token: z.string(),
  /** With what the folder has there until then. */
  entries: z.array(confirmedApplyEntrySchema.extend({ before: fileVersionSchema.nullable() })),
});
type ApplyNote = z.infer<typeof applyNoteSchema>;
type Entry = ApplyNote["entries"][number];

const CHANGED_SINCE_CONFIRM = "Changed since you confirmed (in your folder or this thread’s copy); not applied.";
const CHANGED_IN_COPY = "Changed in this thread’s copy since you confirmed.";
const MAX_MESSAGE = 300;
const FULL = ["ENOSPC", "EDQUOT"];

/** An entry is left out, since it is no longer what was confirmed. */
class Changed extends Error {}

/** Writes the confirmed changes into the person's folder, each only while both sides are what they were. */
export async function applyConfirmedEntries(request: ApplyRequest): Promise<Applied> {
  const { checkpoint, confirmed, copyRoot, folderRoot, plan, scratchRoot } = request;
  const skipped: Applied["skipped"] = [];
  const planned = new Map(plan.map((entry) => [entry.path, entry]));
  const entries = confirmed.flatMap((entry) => {
    const { action, copyHash, path } = entry;
    const now = planned.get(path);
    const isSame = now?.category === "clean" && now.action === action && now.copyHash === copyHash;
    if (isSame) return [{ ...entry, before: startingVersion(checkpoint, path) }];
    skipped.push({ path, reason: "changed", message: CHANGED_SINCE_CONFIRM });
    return [];
  });
  if (entries.length === 0) return { applied: [], skipped };

  const note: ApplyNote = { kind: "apply", folderRoot, copyRoot, token: randomBytes(6).toString("hex"), entries };
  try {
    await using unfinished = await Unfinished.begin(scratchRoot);
    await unfinished.note(note);
    const result = await writeEntries(note);
    return { applied: result.applied, skipped: [...skipped, ...result.skipped] };
  } catch (error) {
    return { applied: [], skipped: [...skipped, ...entries.map(({ path }) => failure(path, error))] };
  }
}

/** Goes on with an apply that was killed. What it had done by then is left out. */
export async function finishApply(note: ApplyNote): Promise<void> {
  await rm(draftsOf(note), { recursive: true, force: true });
  await writeEntries(note);
}

/** Fails before anything has changed when the disk has no room for all of it. */
async function writeEntries(note: ApplyNote): Promise<Applied> {
  const applied: Applied["applied"] = [];
  const skipped: Applied["skipped"] = [];
  await mkdir(draftsOf(note), { mode: 0o700 });
  try {
    const ready: Entry[] = [];
    for (const entry of note.entries)
      try {
        await prepare(note, entry);
        ready.push(entry);
      } catch (error) {
        if (FULL.includes((error as NodeJS.ErrnoException).code!)) throw error;
        skipped.push(failure(entry.path, error));
      }
    await mapConcurrent(ready, 8, (entry) => flush(note, entry));

    const isDeletion = ({ action }: Entry) => action === "delete";
    // A file may take the place of a folder, or the reverse.
    for (const entry of [...ready.filter(isDeletion), ...ready.filter((entry) => !isDeletion(entry))])
      try {
        await (isDeletion(entry) ? remove : write)(note, entry);
        applied.push({ path: entry.path, action: entry.action });
      } catch (error) {
        skipped.push(failure(entry.path, error));
      }
    const folders = new Set(applied.map(({ path }) => dirname(join(note.folderRoot, path))));
    await mapConcurrent([...folders], 8, async (folder) => {
      // Some have given way to files.
      if ((await lstatIfPresent(folder))?.isDirectory()) await syncDirectory(folder);
    });
  } finally {
    await rm(draftsOf(note), { recursive: true, force: true });
  }
  return { applied, skipped };
}

/** Has the confirmed content lie on the folder's own disk, so that it can take its place at once. */
async function prepare(note: ApplyNote, { action, copyHash, path }: Entry): Promise<void> {
  const { copyRoot } = note;
  const entry = statCopy(copyRoot, path);
  if (entry.kind !== (action === "delete" ? "absent" : "file")) throw new Changed(CHANGED_IN_COPY);
  if (entry.kind !== "file") return;
  const draft = draftOf(note, path);
  const copied = await streamCopyFile(copyRoot, path, draft, entry.stat.mode & 0o777);
  if (copied.hash !== copyHash) throw new Changed(CHANGED_IN_COPY);
}

/** Before it takes its place: a power cut would leave an empty file there. */
async function flush(note: ApplyNote, { action, path }: Entry): Promise<void> {
  if (action === "delete") return;
  await using file = await open(draftOf(note, path));
  await file.sync();
}

async function remove({ folderRoot }: ApplyNote, { before, path }: Entry): Promise<void> {
  await assertBefore(folderRoot, path, before);
  inPinnedFolder(folderRoot, dirname(path), () => rmSync(basename(path)));
}

async function write(note: ApplyNote, { before, path }: Entry): Promise<void> {
  const { folderRoot } = note;
  if ((await probeApplySide(folderRoot, path)).state === "directory") removeEmptyFolders(join(folderRoot, path));
  await assertBefore(folderRoot, path, before);
  ensureParents(folderRoot, path);
  inPinnedFolder(folderRoot, dirname(path), () => renameSync(draftOf(note, path), basename(path)));
}

/** Fails when the folder's path no longer is what the copy started with. */
async function assertBefore(root: string, path: string, before: Entry["before"]): Promise<void> {
  const probe = await probeApplySide(root, path).catch(() => null);
  if (!probe || !matchesVersion(probe, before)) throw new Changed("Changed in your folder since you confirmed.");
}

/** Makes room for a file whose path was a folder, whose files were deleted. */
function removeEmptyFolders(path: string): void {
  const entries = readdirSync(path, { withFileTypes: true, recursive: true });
  if (!entries.every((entry) => entry.isDirectory())) return;
  const folders = entries.map((entry) => join(entry.parentPath, entry.name)).sort();
  for (const folder of [path, ...folders].reverse()) rmdirSync(folder);
}

/** A folder of ours in the person's, since a file can only take its place at once on the same disk. */
function draftsOf({ folderRoot, token }: ApplyNote): string {
  return join(folderRoot, `.tarnwick-${token}.tmp`);
}

function draftOf(note: ApplyNote, path: string): string {
  return join(draftsOf(note), hash("sha256", path));
}

function failure(path: string, error: unknown): Applied["skipped"][number] {
  if (error instanceof Changed) return { path, reason: "changed", message: error.message };
  return { path, reason: "failed", message: cutText(sentenceOf(error, "Could not be written."), MAX_MESSAGE) };
}
