import { type Ref, watch } from "vue";
import type { z } from "zod";
import { draftRecords } from "./draft-records.ts";

/** Apart from the composers' drafts, among which these are not listed. */
const SCOPE = "run-input";
/** What belongs to a thread that is never opened again goes after this time. */
const KEPT_MS = 30 * 24 * 60 * 60 * 1_000;

/** The run that it is for, and what it answers there. */
type RunInputPlace = { runId: string; about: string };
type RunInputOptions<Value> = {
  place: () => RunInputPlace;
  schema: z.ZodType<Value>;
};

/**
 * Keeps what a person writes to a run beside the composer, such as an answer, as safe as a draft. It is there again for
 * the same place until it is forgotten or the run has ended.
 */
export function useRunInput<Value>(input: Ref<Value>, { place, schema }: RunInputOptions<Value>) {
  const slot = () => `${place().runId}:${place().about}`;
  const untouched = JSON.stringify(input.value);
  let known = untouched;

  function restore(): void {
    const { data } = schema.safeParse(JSON.parse(draftRecords.take(SCOPE, slot())?.text ?? untouched));
    const value: Value = data ?? JSON.parse(untouched);
    known = JSON.stringify(value);
    input.value = value;
  }
  function keep(): void {
    const text = JSON.stringify(input.value);
    if (text === known) return;
    known = text;
    const isEmpty = text === untouched;
    draftRecords.write(SCOPE, slot(), { text: isEmpty ? "" : text, attachmentCount: 0, editedAt: Date.now() });
  }
  watch(slot, restore, { immediate: true, flush: "sync" });
  watch(input, keep, { deep: true, flush: "sync" });

  return {
    /** It has arrived; by then something else may be asked here. */
    forget: (about: string) => draftRecords.arrive(SCOPE, `${place().runId}:${about}`),
  };
}

/** What the person has written in a place so far. */
export function readRunInput<Value>({ runId, about }: RunInputPlace, schema: z.ZodType<Value>): Value | null {
  const slot = draftRecords.ownSlot(SCOPE, `${runId}:${about}`);
  return schema.safeParse(JSON.parse(draftRecords.read(SCOPE, slot)?.text ?? "null")).data ?? null;
}

/** Lets go of what was written to runs that take nothing more. */
export function forgetRunInput(hasEnded: (runId: string) => boolean): void {
  for (const slot of draftRecords.slots(SCOPE)) {
    const { editedAt = 0 } = draftRecords.read(SCOPE, slot) ?? {};
    const [runId = ""] = slot.split(":");
    if (hasEnded(runId) || editedAt < Date.now() - KEPT_MS) draftRecords.remove(SCOPE, slot);
  }
}
