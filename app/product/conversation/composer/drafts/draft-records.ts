import { z } from "zod";

const PREFIX = "tarn-local:prompt-draft:";

/** What a person wrote in one place and has not sent. Its files are not kept. */
const draftRecordSchema = z.object({
  text: z.string(),
  attachmentCount: z.int().min(0),
  editedAt: z.number(),
  /** The prompt as it left for the controller, from when on it may be in its thread although no answer came. */
  sent: z.object({ prompt: z.string(), at: z.number() }).optional(),
});
export type DraftRecord = z.infer<typeof draftRecordSchema>;

/** A slot with this prefix holds what the person put aside; every other one is a composer's. */
export const SAVED = "saved:";

const keyOf = (scopeKey: string, slotKey: string) => `${PREFIX}${scopeKey}:${slotKey}`;

/** The drafts of all windows, by whose they are and where they were begun. */
export const draftRecords = {
  /** Null also for what no longer reads as a draft, or can't be read. */
  read(scopeKey: string, slotKey: string): DraftRecord | null {
    try {
      const stored = localStorage.getItem(keyOf(scopeKey, slotKey));
      return stored === null ? null : (draftRecordSchema.safeParse(JSON.parse(stored)).data ?? null);
    } catch {
      return null;
    }
  },
  /** A draft without text is none. False when the storage refuses it, and when a newer one is there. */
  write(scopeKey: string, slotKey: string, draft: DraftRecord): boolean {
    const stored = draftRecords.read(scopeKey, slotKey);
    if (stored && stored.editedAt > draft.editedAt) return false;
    try {
      if (draft.text.trim() === "") localStorage.removeItem(keyOf(scopeKey, slotKey));
      else localStorage.setItem(keyOf(scopeKey, slotKey), JSON.stringify(draft));
      return true;
    } catch (error) {
      console.warn("A draft could not be kept", error);
      return false;
    }
  },
  remove(scopeKey: string, slotKey: string): void {
    draftRecords.write(scopeKey, slotKey, { text: "", attachmentCount: 0, editedAt: Date.now() });
  },
  slots(scopeKey: string): string[] {
    const prefix = keyOf(scopeKey, "");
    try {
      const keys = Array.from({ length: localStorage.length }, (_, index) => localStorage.key(index)!);
      return keys.flatMap((key) => (key.startsWith(prefix) ? key.slice(prefix.length) : []));
    } catch {
      return [];
    }
  },
  /** Whether a change of the storage in another window concerns these drafts; a null key stands for all of it. */
  concerns: (scopeKey: string, key: string | null): boolean => key === null || key.startsWith(keyOf(scopeKey, "")),
};
