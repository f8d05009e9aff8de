import { computed, type InjectionKey, provide, type Ref, ref } from "vue";
import type { TranscriptState } from "#shared/events/transcript-state.ts";
import type { ConversationRun } from "#shared/product/conversation.ts";
import { buildThreadWorkers, type ThreadWorker } from "./thread-workers.ts";

/** A run with the sub-agents that it sent out. */
export type RunWithWorkers = {
  runId: string;
  state: TranscriptState;
  workers: readonly ThreadWorker[];
  ended: boolean;
};

type WorkersDockOptions = {
  /** Newest first. */
  runs: Readonly<Ref<readonly ConversationRun[]>>;
  streamingRunIds: Readonly<Ref<ReadonlySet<string>>>;
  stateFor(runId: string): TranscriptState | undefined;
};

export type WorkersDock = ReturnType<typeof provideWorkersDock>;
export const workersDockKey: InjectionKey<WorkersDock> = Symbol("tarn.workers-dock");

const hasWorkers = ({ workers, tools }: TranscriptState) =>
  workers.size > 0 || [...tools.values()].some(({ call }) => call.name === "Task");

/** Gives the page's components the sub-agents of the thread, and the way to look at them. */
export function provideWorkersDock({ runs, streamingRunIds, stateFor }: WorkersDockOptions) {
  const selectedRunId = ref<string | null>(null);
  const workerId = ref<string | null>(null);
  const visible = ref(false);

  function withWorkers(runId: string): RunWithWorkers | null {
    const state = stateFor(runId);
    if (!state || !hasWorkers(state)) return null;
    const ended = !streamingRunIds.value.has(runId);
    const workers = buildThreadWorkers(state, { runId, runEnded: ended });
    return workers.length > 0 ? { runId, state, workers, ended } : null;
  }
  const latestRunId = computed(
    () => runs.value.find(({ id }) => stateFor(id) !== undefined && hasWorkers(stateFor(id)!))?.id ?? null,
  );
  const latest = computed(() => (latestRunId.value === null ? null : withWorkers(latestRunId.value)));

  const dock = {
    latest,
    selected: computed(() => (selectedRunId.value === null ? latest.value : withWorkers(selectedRunId.value))),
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
