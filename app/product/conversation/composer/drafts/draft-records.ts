import { readonly, ref } from "vue";
import { z } from "zod";
import { unsentWords } from "../../../shell/services/unsent-words/unsent-words.ts";
import type { ChosenMention } from "../autocomplete/mention-search.ts";

const PREFIX = "tarn-local:prompt-draft:";

/** A slot with this prefix holds what the person put aside; every other one is a composer's. */
export const SAVED = "saved:";

/** What a question needs of whom it asks. */
const addressee = z.intersection(
  z.object({ handle: z.string(), name: z.string(), submissionId: z.string() }),
  z.discriminatedUnion("kind", [
    z.object({ kind: z.literal("model"), model: z.object({ engineId: z.string() }) }),
    z.object({ kind: z.literal("specialist"), specialist: z.object({ slug: z.string() }) }),
  ]),
);

/** What a person wrote in one place and has not sent. Its files are not kept. */
const draftRecordSchema = z.object({
  text: z.string(),
  attachmentCount: z.int().min(0),
  editedAt: z.number(),
  /** Whom the text asks: sent without it, the question would start a run. */
  mention: z
    .custom<ChosenMention>((value) => addressee.safeParse(value).success)
    .optional()
    .catch(undefined),
  /** The question of an agent that it was to answer. */
  answers: z.string().optional(),
  /** The prompt as it left for the controller, from when on it may be in its thread although no answer came. */
  sent: z.object({ prompt: z.string(), at: z.number() }).optional(),
});
export type DraftRecord = z.infer<typeof draftRecordSchema>;

const keyOf = (scopeKey: string, slotKey: string) => `${PREFIX}${scopeKey}:${slotKey}`;

/** Null also for what no longer reads as a draft. */
function recordOf(words: string | null): DraftRecord | null {
  try {
    return words === null ? null : (draftRecordSchema.safeParse(JSON.parse(words)).data ?? null);
  } catch {
    return null;
  }
}

/** Rises when a draft has come or gone in this window. */
const arrivals = ref(0);

/** The drafts of all windows, by whose they are and where they were begun. */
export const draftRecords = {
  arrivals: readonly(arrivals),
  read: (scopeKey: string, slotKey: string): DraftRecord | null => recordOf(unsentWords.peek(keyOf(scopeKey, slotKey))),
  /** Gives what stands in a slot, for this window to go on with. */
  take: (scopeKey: string, slotKey: string): DraftRecord | null => recordOf(unsentWords.take(keyOf(scopeKey, slotKey))),
  /** The slot where this window writes what belongs in the given one, which may be another window's. */
  ownSlot: (scopeKey: string, slotKey: string): string =>
    unsentWords.ownPlace(keyOf(scopeKey, slotKey)).slice(keyOf(scopeKey, "").length),
  /** A draft without text is none. False when it is not kept. */
  write(scopeKey: string, slotKey: string, draft: DraftRecord): boolean {
    const key = keyOf(scopeKey, slotKey);
    const words = draft.text.trim() === "" ? null : JSON.stringify(draft);
    const hadWords = unsentWords.peek(unsentWords.ownPlace(key)) !== null;
    const isKept = unsentWords.write(key, words);
    if (hadWords !== (words !== null)) arrivals.value++;
    return isKept;
  },
  /** Where it can be taken up again from any composer; false when it can't be kept there. */
  putAside(scopeKey: string, { sent: _, ...draft }: DraftRecord, slotKey = SAVED + crypto.randomUUID()): boolean {
    const before = draftRecords.read(scopeKey, slotKey);
    if (draftRecords.write(scopeKey, slotKey, draft)) return true;
    if (before) draftRecords.write(scopeKey, slotKey, before);
    else draftRecords.remove(scopeKey, slotKey);
    return false;
  },
  /** Whichever window wrote it. */
  remove(scopeKey: string, slotKey: string): void {
    unsentWords.remove(keyOf(scopeKey, slotKey));
    arrivals.value++;
  },
  /** The draft that this window has for a slot was sent. */
  arrive(scopeKey: string, slotKey: string): void {
    const key = keyOf(scopeKey, slotKey);
    const words = unsentWords.peek(unsentWords.ownPlace(key));
    if (words !== null) unsentWords.arrive(key, words);
    arrivals.value++;
  },
  /** Tells when the draft of a slot has been sent from another window, while this one left it as it was. */
  onArrived: (scopeKey: () => string | null, slotKey: string, listener: (draft: DraftRecord) => void): (() => void) =>
    unsentWords.follow(({ place, before, hasArrived }) => {
      const scope = scopeKey();
      const draft = hasArrived && scope !== null && place === keyOf(scope, slotKey) ? recordOf(before) : null;
      if (draft) listener(draft);
    }),
  slots(scopeKey: string): string[] {
    const prefix = keyOf(scopeKey, "");
    return unsentWords.keys(prefix).map((key) => key.slice(prefix.length));
  },
  /** Whether a change of the storage in another window concerns these drafts; a null key stands for all of it. */
  concerns: (scopeKey: string, key: string | null): boolean => key === null || key.startsWith(keyOf(scopeKey, "")),
};
