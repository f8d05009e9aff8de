import { z } from "zod";
import { sleep } from "#shared/waiting.ts";
import type { PromptDatabase } from "../prompt-storage/prompt-database.ts";

/** What is typed within this time is written at once. */
const PAUSE = 500;
/** How long a disk that refuses the words is left alone. */
const RETRY_MS = 10_000;
/** How long it is remembered that words are no more. */
const FORGET_MS = 7 * 24 * 60 * 60 * 1_000;

const entrySchema = z.union([
  z.object({
    /** Null once they are no more. */
    words: z.string().nullable(),
    notedAt: z.number(),
    /** The storage that all windows share had no room for them. */
    isRefused: z.boolean(),
  }),
  // The version before kept prompts only.
  z.looseObject({ text: z.string(), notedAt: z.number().default(0) }).transform(({ notedAt, ...draft }) => ({
    words: draft.text === "" ? null : JSON.stringify(draft),
    notedAt,
    isRefused: false,
  })),
]);
type Entry = z.infer<typeof entrySchema>;

/** When words last came or went in the storage that all windows share, as that storage itself tells it. */
type LastChange = { read(): number; write(at: number): void };

export type WordsJournal = ReturnType<typeof createWordsJournal>;

/**
 * Keeps unsent words once more, where neither a crash nor a power cut can reach them: the storage that all windows
 * share loses what it got in the last minute then. The journal in turn may lack what a window did just before it went.
 */
export function createWordsJournal(database: Pick<PromptDatabase, "entries" | "writeAll">, lastChange: LastChange) {
  const waiting = new Map<string, Entry | undefined>();
  let isWriting = false;
  let latest = 0;
  let isReplayed = false;

  async function write(): Promise<void> {
    if (isWriting) return;
    isWriting = true;
    while (waiting.size > 0) {
      await sleep(PAUSE);
      const batch = [...waiting];
      waiting.clear();
      try {
        await database.writeAll(batch);
      } catch (error) {
        console.warn("What is being written is not safe from a crash", error);
        for (const [key, entry] of batch) if (!waiting.has(key)) waiting.set(key, entry);
        await sleep(RETRY_MS);
      }
    }
    isWriting = false;
  }

  return {
    /** To be called after the shared storage has been asked. */
    note(key: string, words: string | null, isRefused: boolean): void {
      latest = Date.now();
      waiting.set(key, { words, notedAt: latest, isRefused });
      if (isReplayed) lastChange.write(latest);
      void write();
    },

    /** Gives all that the shared storage has lost, or never had. */
    async replay(take: (key: string, words: string | null) => void): Promise<void> {
      const known = lastChange.read();
      for (const [key, stored] of await database.entries()) {
        const { data } = entrySchema.safeParse(stored);
        // What was noted until then is there, or was sent or deleted.
        if (data && (data.notedAt > known || data.isRefused)) take(key, data.words);
        const isOver = !data || (data.words === null && data.notedAt < Date.now() - FORGET_MS);
        if (isOver && !waiting.has(key)) waiting.set(key, undefined);
      }
      isReplayed = true;
      if (latest > 0) lastChange.write(latest);
      void write();
    },
  };
}
