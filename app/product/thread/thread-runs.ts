import { computed, type Ref } from "vue";
import type { TranscriptState } from "#shared/events/transcript-state.ts";
import type { ConversationRun, ProductConversation } from "#shared/product/conversation.ts";
import { hasEnded, isAtWork } from "#shared/product/run-status.ts";
import type { ChatStore } from "../conversation/store/chat.ts";
import { stagesByTurn } from "../transcript/run-row-context.ts";

/** Runs beside the thread's work, which have places of their own. */
const ASIDES = ["contextual-ask", "comment-model-mention", "changes-walkthrough"];

const isAside = ({ parentRunId, botSlug }: ConversationRun) =>
  parentRunId === null && botSlug !== null && ASIDES.includes(botSlug);
/** Whether a run answers a prompt of the thread itself. */
const isTurn = (run: ConversationRun): boolean => run.parentRunId === null && !isAside(run);

/** Whether the person wrote it to the thread, be it to a run at work, which has taken it in. */
export const isPrompt = (run: ConversationRun): boolean => run.status === "merged" || isTurn(run);

/** Whether a prompt was cancelled while it waited for another turn, and so never had one of its own. */
const wasWithdrawn = ({ status, wallDurationMs, endedAt }: ConversationRun, turns: readonly ConversationRun[]) =>
  status === "cancelled" &&
  wallDurationMs === null &&
  endedAt !== null &&
  turns.some((turn) => turn.startedAt < endedAt && (turn.endedAt === null || turn.endedAt > endedAt));

/** What the thread's runs are to its page. The transcripts know of a run's end before the thread is loaded again. */
export function useThreadRuns(conversation: Readonly<Ref<ProductConversation | null>>, chat: ChatStore) {
  /** Newest first. */
  const runs = computed(() => conversation.value?.runs ?? []);
  const turns = computed(() => runs.value.filter(isTurn));
  const queuedRuns = computed(() => turns.value.filter(({ status }) => status === "queued").reverse());

  const isWorking = ({ id, status }: ConversationRun) =>
    isAtWork(status) && !hasEnded(chat.runs.get(id)?.status ?? status);
  const streamingRunIds = computed((before: ReadonlySet<string> = new Set()) => {
    const working = new Set(runs.value.filter((run) => !isAside(run) && isWorking(run)).map(({ id }) => id));
    // Its readers look again only when something has changed.
    return working.size === before.size && [...working].every((id) => before.has(id)) ? before : working;
  });

  const activeRun = computed(() => turns.value.find(({ id }) => streamingRunIds.value.has(id)) ?? null);
  /** The turn that the page is about: the one at work, or the last one that was. */
  const latestRun = computed(() => {
    const hadItsTurn = (run: ConversationRun) => run.status !== "queued" && !wasWithdrawn(run, turns.value);
    return activeRun.value ?? turns.value.find(hadItsTurn) ?? turns.value[0] ?? null;
  });

  /** A thread whose first prompt still waits has nothing else to show. */
  const queuedThreadStartRun = computed(() =>
    turns.value.length === queuedRuns.value.length ? (queuedRuns.value[0] ?? null) : null,
  );

  const stages = computed(() => stagesByTurn(runs.value));

  return {
    runs,
    /** What worked for a turn beside it, in its order. */
    stagesOf: (runId: string): readonly ConversationRun[] => stages.value.get(runId) ?? [],
    /** The thread's turns, oldest first. */
    runsAsc: computed(() => turns.value.toReversed()),
    queuedRuns,
    queuedThreadStartRun,
    streamingRunIds,
    activeRun,
    activeRunId: computed(() => activeRun.value?.id ?? null),
    latestRun,
    latestRunId: computed(() => latestRun.value?.id ?? null),
    stateFor: (runId: string): TranscriptState | undefined => chat.runs.get(runId),
  };
}
