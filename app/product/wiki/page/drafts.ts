import { z } from "zod";
import { sleep } from "#shared/waiting.ts";
import { placeOf, unsentWords } from "../../shell/services/unsent-words/unsent-words.ts";

/** A text that was being written when the window closed, with what the wiki had when it was begun. */
const draftSchema = z.object({
  markdown: z.string(),
  original: z.string(),
  baseRevision: z.string().nullable(),
});
export type WikiDraft = z.infer<typeof draftSchema>;

const keyOf = (place: string) => `tarn-local:wiki-draft:${place}`;
/** A window that is loaded anew may still be letting go. */
const LET_GO_MS = 1_000;

/** What the person has not saved yet outlives the window, however it ends. */
export const wikiDrafts = {
  has: (place: string): boolean => unsentWords.keys(keyOf(place)).some((key) => placeOf(key) === keyOf(place)),
  /** From then on it is for this window to change. */
  read(place: string): WikiDraft | null {
    try {
      return draftSchema.safeParse(JSON.parse(unsentWords.take(keyOf(place)) ?? "null")).data ?? null;
    } catch {
      return null;
    }
  },
  keep: (place: string, draft: WikiDraft): boolean => unsentWords.write(keyOf(place), JSON.stringify(draft)),
  forget: (place: string): boolean => unsentWords.write(keyOf(place), null),

  /** Tells other windows until `over` that the person writes a page in this one. */
  hold(place: string, over: AbortSignal): Promise<void> {
    const { promise, resolve } = Promise.withResolvers<void>();
    const until = () => {
      resolve();
      return new Promise<void>((end) => over.addEventListener("abort", () => end()));
    };
    navigator.locks.request(keyOf(place), { signal: over }, until).catch((error: unknown) => {
      if (!over.aborted) console.warn("Another window may go on with this text", error);
    });
    return promise;
  },
  /** Whether the window that wrote a text is gone. */
  async isFree(place: string): Promise<boolean> {
    const asking = new AbortController();
    const free = this.hold(place, asking.signal).then(() => true);
    const answer = await Promise.race([free, sleep(LET_GO_MS).then(() => false)]);
    asking.abort();
    return answer;
  },
};
