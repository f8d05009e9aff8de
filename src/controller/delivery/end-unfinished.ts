import { z } from "zod";
import type { Log } from "#lib/log.ts";
import { applyNoteSchema, finishApply } from "./apply.ts";
import type { GitWriter } from "./git-writer.ts";
import { Unfinished } from "./unfinished.ts";
import { mergeNoteSchema, settleMerge } from "./unfinished-merge.ts";
import { undoUpdate, updateNoteSchema } from "./unfinished-update.ts";

const noteSchema = z.discriminatedUnion("kind", [applyNoteSchema, mergeNoteSchema, updateNoteSchema]);

type Leftovers = {
  git: GitWriter;
  scratchRoot: string;
  /** The commit that the copy of a repository counts as its start; null when there is no such copy any more. */
  headOf(copyRoot: string): string | null;
  log: Log;
};

/**
 * Ends what a killed process was writing into folders: each is as before then, or as after. Nothing else may use them
 * meanwhile. What can't be ended now is left to the next start.
 */
export async function endUnfinished({ git, headOf, log, scratchRoot }: Leftovers): Promise<void> {
  for (const unfinished of await Unfinished.left(scratchRoot)) {
    await using left = unfinished;
    try {
      await left.end(async () => {
        const found = await left.readNote();
        if (found === null) return;
        const note = noteSchema.parse(found);
        if (note.kind === "apply") await finishApply(note);
        else if (note.kind === "merge") await settleMerge(git, note);
        else if (![note.head, null].includes(headOf(note.copyRoot))) await undoUpdate(git, note, left.path);
      });
    } catch (error) {
      log("Something that was being written into a folder when Tarnwick last ended could not be ended.", error);
    }
  }
}
