import { z } from "zod";
import { placeOf, unsentWords } from "../../shell/services/unsent-words/unsent-words.ts";

/** A text that was being written when the window closed, with what the wiki had when it was begun. */
const draftSchema = z.object({
  markdown: z.string(),
  original: z.string(),
  baseRevision: z.string().nullable(),
});
export type WikiDraft = z.infer<typeof draftSchema>;

const keyOf = (place: string) => `tarn-local:wiki-draft:${place}`;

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
  hold(place: string, over: AbortSignal): void {
    const until = () => new Promise<void>((end) => over.addEventListener("abort", () => end()));
    navigator.locks.request(keyOf(place), { signal: over }, until).catch((error: unknown) => {
      if (!over.aborted) console.warn("Another window may go on with this text", error);
    });
  },
  /** Whether a text is this window's, or that of one that is gone. */
  isFree: async (place: string): Promise<boolean> =>
    unsentWords.isMine(keyOf(place)) ||
    (await navigator.locks.request(keyOf(place), { ifAvailable: true }, (lock) => lock !== null)),
};
