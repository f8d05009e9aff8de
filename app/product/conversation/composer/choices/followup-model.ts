import { computed, type Ref, shallowReadonly, shallowRef, watch } from "vue";
import type { ConversationRun } from "#shared/product/conversation.ts";
import type { ModelSelection } from "#shared/product/model-selection.ts";
import type { ProductServices } from "../../../shell/services/host/local-services.ts";
import { modelStatus } from "./effort.ts";
import { type ReadyModels, useFirstReadyModel } from "./first-ready-model.ts";
import { personalChoice } from "./personal-choice.ts";

type FollowupModelOptions = {
  latestRun: Readonly<Ref<Pick<ConversationRun, "modelSelection"> | null>>;
  /** What the thread is to start with, while it has no run. */
  initial: () => ModelSelection | null;
  preferences: Pick<ProductServices["preferences"], "conversation" | "patchConversation">;
  models: ReadyModels & Pick<ProductServices["models"], "label">;
};

/** The model of a thread's next prompt: the one it worked with last, until the person chooses another. */
export function useFollowupModelSelection({ latestRun, initial, preferences, models }: FollowupModelOptions) {
  const last = computed((): ModelSelection => {
    const told = [latestRun.value?.modelSelection, initial()].find((selection) => selection?.kind === "model");
    return told ?? preferences.conversation.value.defaultModelSelection ?? { kind: "auto" };
  });
  const selection = personalChoice(shallowRef(last.value), (next) => {
    if (next.kind === "model") void preferences.patchConversation({ lastManualModelSelection: next });
  });
  watch(last, (next, before) => {
    // The thread is loaded anew again and again.
    if (JSON.stringify(next) !== JSON.stringify(before)) selection.follow(next);
  });
  useFirstReadyModel(selection, models);

  return {
    followupModelSelection: shallowReadonly(selection.value),
    /** The model, effort and speed in words. */
    followupModelStatus: computed(() => modelStatus(selection.value.value, models.label)),
    setFollowupModelSelection(next: ModelSelection): void {
      selection.value.value = next;
    },
  };
}
