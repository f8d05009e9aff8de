import { computed, type InjectionKey, provide, type Ref, ref } from "vue";
import type { ToolInvocation, TranscriptState } from "#shared/events/transcript-state.ts";
import type { ConversationRun } from "#shared/product/conversation.ts";
import { toolSummaryLine } from "../transcript/tools/tool-summaries.ts";
import { buildThreadWorkers, type ThreadWorker } from "../transcript/workers/thread-workers.ts";

/** A run with the sub-agents that it sent out. */
export type RunWithWorkers = {
  runId: string;
  state: TranscriptState;
  workers: readonly ThreadWorker[];
};

type WorkersDockOptions = {
  /** Newest first. */
  runs: Readonly<Ref<readonly ConversationRun[]>>;
  /** Those at work for the thread itself, which no side question is. */
  streamingRunIds: Readonly<Ref<ReadonlySet<string>>>;
  stateFor(runId: string): TranscriptState | undefined;
};

export type WorkersDock = ReturnType<typeof provideWorkersDock>;
export const workersDockKey: InjectionKey<WorkersDock> = Symbol("tarn.workers-dock");

const mayHaveWorkers = ({ workers, tools }: TranscriptState) =>
  workers.size > 0 || [...tools.values()].some(({ call }) => call.name === "Task");

const ENDS: readonly string[] = ["done", "error", "cancelled", "merged"];

/** Gives the page's components the sub-agents of the thread, and the way to look at them. */
export function provideWorkersDock({ runs, streamingRunIds, stateFor }: WorkersDockOptions) {
  const selectedRunId = ref<string | null>(null);
  const workerId = ref<string | null>(null);
  const visible = ref(false);

  function withWorkers({ id: runId, status, endedAt }: ConversationRun): RunWithWorkers | null {
    const state = stateFor(runId);
    if (!state || !mayHaveWorkers(state)) return null;
    // The transcript knows of the end before the thread is loaded again.
    const runEnded = ENDS.includes(status) || ENDS.includes(state.status);
    const activityOf = ({ call }: ToolInvocation) => toolSummaryLine(call, true);
    const workers = buildThreadWorkers(state, { runId, runEnded, runEndedAt: endedAt?.getTime(), activityOf });
    return workers.length > 0 ? { runId, state, workers } : null;
  }
  function firstWithWorkers(among: readonly ConversationRun[]): RunWithWorkers | null {
    for (const run of among) {
      const found = withWorkers(run);
      if (found) return found;
    }
    return null;
  }
  const latest = computed(() => {
    const atWork = runs.value.filter(({ id }) => streamingRunIds.value.has(id));
    // A side question asked meanwhile must not hide those whom the person may want to stop.
    return firstWithWorkers(atWork) ?? firstWithWorkers(runs.value);
  });
  const selected = computed(() => {
    if (selectedRunId.value === null || selectedRunId.value === latest.value?.runId) return latest.value;
    return firstWithWorkers(runs.value.filter(({ id }) => id === selectedRunId.value));
  });

  const dock = {
    latest,
    selected,
    visible,
    /** The one to show first. */
    workerId,
    open(runId: string, worker: string | null = null): void {
      selectedRunId.value = runId;
      workerId.value = worker;
      visible.value = true;
    },
  };
  provide(workersDockKey, dock);
  return dock;
}
