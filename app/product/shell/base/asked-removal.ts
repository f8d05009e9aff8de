/*
 * Holds the state of a confirmation dialog: asking stores the thing and opens the dialog,
 * confirming awaits the caller's removal and then closes it. A failed removal shows a toast and
 * leaves the dialog open, so the person can try again.
 */
import { ref, shallowRef } from "vue";
import { toast } from "#kit/toast.ts";
import { failureMessage } from "./status/failure-message.ts";

/** Removes a thing once the person has confirmed it in a dialog. */
export function useAskedRemoval<Thing extends { name: string }>(remove: (thing: Thing) => Promise<unknown>) {
  /** What the dialog is about. */
  const leaving = shallowRef<Thing | null>(null);
  const isAsking = ref(false);
  const removing = ref(false);

  function askToRemove(thing: Thing) {
    leaving.value = thing;
    isAsking.value = true;
  }
  async function removeAsked() {
    // Needs askToRemove to have run first, as leaving starts out null.
    const thing = leaving.value!;
    removing.value = true;
    try {
      await remove(thing);
      isAsking.value = false;
    } catch (error) {
      toast.error(failureMessage(error, `Could not remove ${thing.name}.`));
    } finally {
      removing.value = false;
    }
  }
  return { leaving, isAsking, removing, askToRemove, removeAsked };
}
