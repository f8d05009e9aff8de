import { computed, type Ref, shallowRef, watch } from "vue";
import type { ConversationRun, ProductConversation } from "#shared/product/conversation.ts";
import type { ThreadRunSettingsInput } from "#shared/product/run-settings.ts";
import { useRepositorySettings } from "../../../shell/base/status/repository-settings.ts";
import type { ConversationClient } from "../../../shell/services/conversation/conversation-client.ts";
import { useProductServices } from "../../../shell/services/host/product-services.ts";
import type { SavedSubmission } from "../../../shell/services/prompt-storage/saved-submission.ts";
import type { ComposerChoices } from "./composer-choices.ts";
import { useFollowupModelSelection } from "./followup-model.ts";
import { useThreadMode } from "./thread-mode.ts";

type ThreadChoicesOptions = {
  client: Pick<ConversationClient, "threadId" | "runs">;
  conversation: Readonly<Ref<Pick<ProductConversation, "thread"> | null>>;
  latestRun: Readonly<Ref<Pick<ConversationRun, "modelSelection"> | null>>;
  /** The thread as it is to start, while it does not exist. */
  pending: Readonly<Ref<SavedSubmission | null>>;
};

export type ThreadChoices = ReturnType<typeof useThreadChoices>;

/** How a thread's next prompt is worked on: as the last one was, until the person chooses otherwise. */
export function useThreadChoices({ client, conversation, latestRun, pending }: ThreadChoicesOptions) {
  const { composer, models, preferences } = useProductServices();
  const { modes } = composer.open().options;
  const thread = computed(() => (pending.value ? null : (conversation.value?.thread ?? null)));

  const model = useFollowupModelSelection({
    latestRun,
    initial: () => pending.value?.modelSelection ?? null,
    preferences,
    models,
  });
  const mode = useThreadMode({
    stored: () => thread.value?.modeSetting ?? null,
    initial: () => pending.value?.modeSetting ?? null,
    modes,
    preferences,
    runs: client.runs,
  });

  /** What the person changed; it goes along with the next prompt, and the thread keeps it. */
  const changed = shallowRef<{ settings: ThreadRunSettingsInput | null } | null>(null);
  watch(
    () => thread.value && JSON.stringify(thread.value.runSettings),
    (_, before) => {
      // What was changed before the thread was there is still to go along.
      if (before !== null) changed.value = null;
    },
  );

  return {
    selection: model.followupModelSelection,
    setSelection: model.setFollowupModelSelection,
    /** The model with its effort and speed, in words. */
    modelStatus: model.followupModelStatus,
    modes,
    mode: mode.modeSetting,
    setMode: mode.onModeSettingChange,
    /** To be awaited before a prompt is sent: its run takes the mode that the thread has by then. */
    settleMode: mode.settle,
    runSettings: computed(() =>
      changed.value ? changed.value.settings : (pending.value?.runSettings ?? thread.value?.runSettings ?? null),
    ),
    setRunSettings(settings: ThreadRunSettingsInput | null): void {
      changed.value = { settings };
    },
    /** The settings for a prompt that is sent now; undefined keeps those of the thread. */
    changedRunSettings: () => changed.value?.settings,
    repository: useRepositorySettings(() => (thread.value ? { threadId: client.threadId } : null)),
  } satisfies ComposerChoices & Record<string, unknown>;
}
