import { computed, watch } from "vue";
import type { ModelSelection } from "#shared/product/model-selection.ts";
import type { ProductServices } from "../../../shell/services/host/local-services.ts";
import type { PersonalChoice } from "./personal-choice.ts";

export type ReadyModels = Pick<ProductServices["models"], "automatic" | "options" | "defaultManualSelection">;

/** Where nothing picks a model for each prompt, the first that is ready stands in until the person chooses one. */
export function useFirstReadyModel(
  selection: Pick<PersonalChoice<ModelSelection>, "set" | "value">,
  models: ReadyModels,
): void {
  const options = models.options();
  const ready = computed(() => options.value.filter(({ availability }) => availability.state === "ready").length);
  let standIn: ModelSelection | null = null;
  /** An AI that answers later may come before the one that stands in. */
  const isMissing = () => {
    const current = selection.value.value;
    // The same model, chosen by the person or by the thread's last run, is another selection.
    return !models.automatic && (current.kind !== "model" || current === standIn);
  };

  watch(
    [ready, selection.value],
    async (_now, _before, onCleanup) => {
      if (!isMissing()) return;
      const asking = new AbortController();
      onCleanup(() => asking.abort());
      // Without one the picker says so.
      const first = await models.defaultManualSelection(asking).catch(() => null);
      const current = selection.value.value;
      const isThere = current.kind === "model" && current.engineId === first?.engineId;
      if (!first || isThere || asking.signal.aborted || !isMissing()) return;
      selection.set(first);
      standIn = selection.value.value;
    },
    { immediate: true },
  );
}
