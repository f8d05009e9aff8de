import { readonly, ref } from "vue";
import { type DraftRecord, draftJournal, draftRecordSchema } from "./draft-journal.ts";

const PREFIX = "tarn-local:prompt-draft:";

/** A slot with this prefix holds what the person put aside; every other one is a composer's. */
export const SAVED = "saved:";

const keyOf = (scopeKey: string, slotKey: string) => `${PREFIX}${scopeKey}:${slotKey}`;

function readKey(key: string): DraftRecord | null {
  try {
    const stored = localStorage.getItem(key);
    return stored === null ? null : (draftRecordSchema.safeParse(JSON.parse(stored)).data ?? null);
  } catch {
    return null;
  }
}

/** Rises when a draft has come or gone in this window. */
const arrivals = ref(0);

/** False when the storage refuses it, and when a newer one is there. */
function writeKey(key: string, draft: DraftRecord): boolean {
  const stored = readKey(key);
  if (stored && stored.editedAt > draft.editedAt) return false;
  try {
    if (draft.text === "") localStorage.removeItem(key);
    else localStorage.setItem(key, JSON.stringify(draft));
    if ((stored !== null) !== (draft.text !== "")) arrivals.value++;
    return true;
  } catch (error) {
    console.warn("A draft could not be kept", error);
    return false;
  }
}

let recovery: Promise<void> | null = null;

/** The drafts of all windows, by whose they are and where they were begun. */
export const draftRecords = {
  arrivals: readonly(arrivals),
  /** Null also for what no longer reads as a draft, or can't be read. */
  read: (scopeKey: string, slotKey: string): DraftRecord | null => readKey(keyOf(scopeKey, slotKey)),
  /** A draft without text is none. False when it is not kept. */
  write(scopeKey: string, slotKey: string, written: DraftRecord): boolean {
    const key = keyOf(scopeKey, slotKey);
    const draft = written.text.trim() === "" ? { ...written, text: "" } : written;
    const isKept = writeKey(key, draft);
    if (isKept) draftJournal.note(key, draft);
    return isKept;
  },
  /** Resolves once what a crash may have taken is there again; once for each window. */
  recovered(): Promise<void> {
    recovery ??= draftJournal.replay(writeKey).catch((error: unknown) => {
      console.warn("Drafts from before a crash could not be read", error);
    });
    return recovery;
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
