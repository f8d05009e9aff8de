import { computed, type Ref } from "vue";
import type { ConversationRun } from "#shared/product/conversation.ts";
import { queueIntentLabels } from "../../conversation/submit/queue-intent.ts";

/** A prompt that waits, with what becomes of it. */
export type QueuedRunItem = {
  run: ConversationRun;
  label: string;
  /** What is missing for it to begin, although its thread is free. */
  hindrance: string | null;
};

type QueuedRunsOptions = {
  /** Oldest first. */
  queuedRuns: Readonly<Ref<readonly ConversationRun[]>>;
  /** It stands on the page as the thread's first turn. */
  queuedThreadStartRun: Readonly<Ref<ConversationRun | null>>;
  activeRunId: Readonly<Ref<string | null>>;
  /** By run. */
  standstills: ReadonlyMap<string, string>;
};

/** The prompts that wait for the thread, as the composer lists them. What steers the working run stands with that run. */
export function useQueuedRunItems(options: QueuedRunsOptions) {
  const { activeRunId, queuedRuns, queuedThreadStartRun, standstills } = options;
  const steers = ({ queueIntent }: ConversationRun) => queueIntent === "current_work";
  return computed((): QueuedRunItem[] => {
    const listed = queuedRuns.value.filter(
      (run) => run !== queuedThreadStartRun.value && !(steers(run) && activeRunId.value !== null),
    );
    const [first, then] = [listed.filter(steers), listed.filter((run) => !steers(run))];
    return [...first, ...then].map((run) => {
      const hindrance = standstills.get(run.id) ?? null;
      return { run, label: labelOf(run), hindrance };
    });
  });
}

function labelOf({ reviewFixOfRunId, queueIntent }: ConversationRun): string {
  if (reviewFixOfRunId !== null) return "Fix from the review";
  return queueIntentLabels[queueIntent];
}
