import { z } from "zod";
import { sleep } from "#shared/waiting.ts";
import { createPromptDatabase, type PromptDatabase } from "../../../shell/services/prompt-storage/prompt-database.ts";
import type { ChosenMention } from "../autocomplete/mention-search.ts";

/** What a question needs of whom it asks. */
const addressee = z.intersection(
  z.object({ handle: z.string(), name: z.string(), submissionId: z.string() }),
  z.discriminatedUnion("kind", [
    z.object({ kind: z.literal("model"), model: z.object({ engineId: z.string() }) }),
    z.object({ kind: z.literal("specialist"), specialist: z.object({ slug: z.string() }) }),
  ]),
);

/** What a person wrote in one place and has not sent. Its files are not kept. */
export const draftRecordSchema = z.object({
  text: z.string(),
  attachmentCount: z.int().min(0),
  editedAt: z.number(),
  /** Whom the text asks: sent without it, the question would start a run. */
  mention: z
    .custom<ChosenMention>((value) => addressee.safeParse(value).success)
    .optional()
    .catch(undefined),
  /** The prompt as it left for the controller, from when on it may be in its thread although no answer came. */
  sent: z.object({ prompt: z.string(), at: z.number() }).optional(),
});
export type DraftRecord = z.infer<typeof draftRecordSchema>;

/** What is typed within this time is written at once. */
const PAUSE = 200;
/** How long it is remembered that a draft is no more. */
const FORGET_MS = 7 * 24 * 60 * 60 * 1_000;

/** An entry of the journal: also an older draft can be noted now, when it is put aside. */
const entrySchema = draftRecordSchema.extend({ notedAt: z.number().default(0) });

/** When a draft last came or went in the storage that all windows share, as that storage itself tells it. */
type LastChange = { read(): number; write(at: number): void };

/**
 * Keeps each draft once more, where a crash can't reach it: the storage that all windows share loses what it got in the
 * last seconds when the browser's own process dies. The journal in turn may lack what a window did just before it went.
 */
export function createDraftJournal(database: PromptDatabase, lastChange: LastChange) {
  const waiting = new Map<string, z.infer<typeof entrySchema>>();
  let writing = false;
  let latest = 0;
  let isReplayed = false;

  async function write(): Promise<void> {
    writing = true;
    while (waiting.size > 0) {
      await sleep(PAUSE);
      const batch = [...waiting];
      waiting.clear();
      for (const [key, entry] of batch) {
        await database.write(key, entry).catch((error: unknown) => {
          console.warn("A draft is not safe from a crash", error);
        });
      }
    }
    writing = false;
  }

  return {
    /** To be called after the shared storage has taken the draft. */
    note(key: string, record: DraftRecord): void {
      latest = Date.now();
      waiting.set(key, { ...record, notedAt: latest });
      if (isReplayed) lastChange.write(latest);
      if (!writing) void write();
    },

    /** Gives every draft that a crash took from the shared storage; one without text is gone since. */
    async replay(take: (key: string, record: DraftRecord) => unknown): Promise<void> {
      const known = lastChange.read();
      for (const key of await database.keys()) {
        const { data } = entrySchema.safeParse(await database.read(String(key)));
        // What was noted until then is there, or was sent or deleted.
        if (data && data.notedAt > known) take(String(key), data);
        if (!data || (data.text === "" && data.editedAt < Date.now() - FORGET_MS)) await database.remove(String(key));
      }
      isReplayed = true;
      if (latest > 0) lastChange.write(latest);
    },
  };
}

const LAST_CHANGE = "tarn-local:drafts-changed";

export const draftJournal = createDraftJournal(createPromptDatabase({ name: "tarn-local-drafts", store: "drafts" }), {
  read: () => Number(localStorage.getItem(LAST_CHANGE)),
  write(at) {
    try {
      localStorage.setItem(LAST_CHANGE, String(at));
    } catch (error) {
      console.warn("A draft that is gone may come back", error);
    }
  },
});
