/*
 * Resolves the model of the selected side conversation through one writable computed. A read goes
 * from an explicit choice to the last turn and then to the follow-up model; a write is kept under
 * the root run, or apart while there is none.
 */
import { computed, shallowReactive, shallowRef, type WritableComputedRef, watch } from "vue";
import type { ModelSelection } from "#shared/product/model-selection.ts";
import type { SideTurn } from "./side-questions.ts";
import type { SideSelection } from "./side-selection.ts";

/** The model of each side conversation: as the person chose it there, else as its last answer had it. */
export function useSideModels(
  { open, rootRunId }: Pick<SideSelection, "open" | "rootRunId">,
  followup: () => ModelSelection,
  turns: () => readonly SideTurn[],
): WritableComputedRef<ModelSelection> {
  const chosen = shallowReactive(new Map<string, ModelSelection>());
  const chosenForNew = shallowRef<ModelSelection | null>(null);
  // Runs on opening without a root and on leaving a root while open, so a new conversation starts
  // from a fresh copy of the follow-up model.
  watch([open, rootRunId], ([isOpen, root], [wasOpen, before]) => {
    if (isOpen && root === null && (!wasOpen || before !== null)) chosenForNew.value = { ...followup() };
  });
  return computed({
    get() {
      const root = rootRunId.value;
      if (root === null) return chosenForNew.value ?? followup();
      return chosen.get(root) ?? turns().at(-1)?.run.modelSelection ?? followup();
    },
    set(selection) {
      if (rootRunId.value === null) chosenForNew.value = { ...selection };
      else chosen.set(rootRunId.value, { ...selection });
    },
  });
}
