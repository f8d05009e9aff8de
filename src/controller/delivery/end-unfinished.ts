import { relative, sep } from "node:path";
import { z } from "zod";
import type { Log } from "#lib/log.ts";
import type { Workspaces } from "../storage/workspaces.ts";
import { repoCheckpoint } from "../workspace/copies/repo-checkpoint.ts";
import { appliedNoteSchema, startFromNote } from "./applied-start.ts";
import { applyNoteSchema, finishApply } from "./apply.ts";
import type { GitWriter } from "./git-writer.ts";
import { Unfinished } from "./unfinished.ts";
import { mergeNoteSchema, settleMerge } from "./unfinished-merge.ts";
import type { UpdateNote } from "./unfinished-update.ts";
import { undoUpdate, updateNoteSchema } from "./unfinished-update.ts";

const noteSchema = z.discriminatedUnion("kind", [
  appliedNoteSchema,
  applyNoteSchema,
  mergeNoteSchema,
  updateNoteSchema,
]);

type Leftovers = {
  git: GitWriter;
  scratchRoot: string;
  workspaces: Pick<Workspaces, "get" | "moveStart" | "prepared">;
  log: Log;
};

/**
 * Ends what a killed process was writing into folders: each is as before then, or as after. Nothing else may use them
 * meanwhile. What can't be ended now is left to the next start.
 */
export async function endUnfinished({ git, log, scratchRoot, workspaces }: Leftovers): Promise<void> {
  for (const unfinished of await inOrder(await Unfinished.left(scratchRoot))) {
    await using left = unfinished;
    try {
      await left.end(async () => {
        const found = await left.readNote();
        if (found === null) return;
        const note = noteSchema.parse(found);
        if (note.kind === "apply") await finishApply(note);
        else if (note.kind === "applied") await startFromNote(note, workspaces);
        else if (note.kind === "merge") await settleMerge(git, note);
        else if (!isRecorded(workspaces, note)) await undoUpdate(git, note, left.path);
      });
    } catch (error) {
      log("Something that was being written into a folder when Tarnwick last ended could not be ended.", error);
    }
  }
}

/** A copy starts from what was applied only once all of that is written. */
async function inOrder(left: readonly Unfinished[]): Promise<Unfinished[]> {
  const isApplied = (note: unknown) => appliedNoteSchema.safeParse(note).success;
  const waits = await Promise.all(left.map((one) => one.readNote().then(isApplied, () => false)));
  return [...left.filter((_, index) => !waits[index]), ...left.filter((_, index) => waits[index])];
}

/** Whether the copy counts the new base as its start, or is gone. */
function isRecorded(workspaces: Leftovers["workspaces"], { copyRoot, head }: UpdateNote): boolean {
  // Their folders are named after them.
  const id = workspaces.prepared().find((id) => copyRoot.split(sep).includes(id));
  if (!id) return true;
  const { checkpoint, hostPath } = workspaces.get(id);
  return repoCheckpoint(checkpoint!, relative(hostPath, copyRoot)).head === head;
}
