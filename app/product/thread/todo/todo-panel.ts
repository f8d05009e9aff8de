import { computed, type Ref, ref } from "vue";
import type { TranscriptState } from "#shared/events/transcript-state.ts";
import type { ConversationRun } from "#shared/product/conversation.ts";

type TodoPanelOptions = {
  /** Newest first. */
  runs: Readonly<Ref<readonly ConversationRun[]>>;
  stateFor(runId: string): TranscriptState | undefined;
};

/** The newest list that an agent of the thread has made, until the person puts it away. */
export function useTodoPanel({ runs, stateFor }: TodoPanelOptions) {
  const dismissedRunId = ref<string | null>(null);
  const todoRunId = computed(() => runs.value.find(({ id }) => stateFor(id)?.todos.length)?.id ?? null);
  return {
    latestTodoPanel: computed(() => {
      const runId = todoRunId.value;
      return runId === null || runId === dismissedRunId.value ? null : { runId, state: stateFor(runId)! };
    }),
    dismissTodoPanel(): void {
      dismissedRunId.value = todoRunId.value;
    },
  };
}
