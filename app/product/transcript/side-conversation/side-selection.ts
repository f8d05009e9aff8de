import { ref, watch } from "vue";

export type SideSelection = ReturnType<typeof createSideSelection>;

/** Which side conversation is open. What comes back for one that was left changes nothing. */
export function createSideSelection() {
  const open = ref(false);
  /** The first question of the conversation; null for one that is new. */
  const rootRunId = ref<string | null>(null);
  /** What was asked last, until the thread shows it. */
  const tipRunId = ref<string | null>(null);
  const error = ref<string | null>(null);
  let selections = 0;

  /** Answers the token by which the selection is known. */
  function select(runId: string | null): number {
    error.value = null;
    rootRunId.value = runId;
    tipRunId.value = null;
    return ++selections;
  }
  const isSelected = (token: number, runId: string | null) => token === selections && rootRunId.value === runId;
  watch(
    open,
    (isOpen) => {
      if (!isOpen) select(null);
    },
    { flush: "sync" },
  );

  return {
    open,
    rootRunId,
    tipRunId,
    error,
    select,
    isSelected,
    isCurrent: (token: number, runId: string | null) => open.value && isSelected(token, runId),
    close(): void {
      select(null);
      open.value = false;
    },
  };
}
