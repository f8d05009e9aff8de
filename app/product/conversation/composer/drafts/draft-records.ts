import { z } from "zod";

const PREFIX = "tarn-local:prompt-draft:";

/** What a person wrote in one place and has not sent. Its files are not kept. */
const draftRecordSchema = z.object({ text: z.string(), attachmentCount: z.int().min(0), editedAt: z.number() });
export type DraftRecord = z.infer<typeof draftRecordSchema>;

/** The drafts of all windows, by whose they are and where they were begun. What the storage refuses is not kept. */
export const draftRecords = {
  read(scopeKey: string, slotKey: string): DraftRecord | null {
    try {
      const stored = localStorage.getItem(keyOf(scopeKey, slotKey));
      return stored === null ? null : (draftRecordSchema.safeParse(JSON.parse(stored)).data ?? null);
    } catch {
      return null;
    }
  },
  /** A draft without text is none. */
  write(scopeKey: string, slotKey: string, draft: DraftRecord): void {
    try {
      if (draft.text.trim() === "") localStorage.removeItem(keyOf(scopeKey, slotKey));
      else localStorage.setItem(keyOf(scopeKey, slotKey), JSON.stringify(draft));
    } catch (error) {
      console.warn("A draft could not be kept", error);
    }
  },
};

const keyOf = (scopeKey: string, slotKey: string) => `${PREFIX}${scopeKey}:${slotKey}`;
