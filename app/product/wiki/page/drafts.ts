import { z } from "zod";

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
  read(place: string): WikiDraft | null {
    const text = localStorage.getItem(keyOf(place));
    if (text === null) return null;
    try {
      return draftSchema.parse(JSON.parse(text));
    } catch {
      return null; // of another version
    }
  },
  keep(place: string, draft: WikiDraft): void {
    try {
      localStorage.setItem(keyOf(place), JSON.stringify(draft));
    } catch (error) {
      console.warn("The text of a wiki page could not be kept", error);
    }
  },
  forget: (place: string): void => localStorage.removeItem(keyOf(place)),
};
