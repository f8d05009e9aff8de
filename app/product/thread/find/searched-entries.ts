import { computed, type Ref, watch } from "vue";
import { hasEnded } from "#shared/product/run-status.ts";
import type { ThreadCollaboration } from "../../transcript/collaboration/thread-collaboration.ts";
import type { OpenThread } from "../open-thread.ts";
import type { SearchEntry } from "./find-index.ts";

type Options = {
  open: OpenThread;
  comments: Pick<ThreadCollaboration, "entries" | "repliesOf">;
  /** There is something to search for. */
  isWanted: Readonly<Ref<boolean>>;
  visible: Readonly<Ref<boolean>>;
};

/** All that a search in the thread reads. What worked in earlier turns is loaded for it. */
export function useSearchedEntries({ open, comments, isWanted, visible }: Options) {
  const runs = computed(() =>
    isWanted.value
      ? open.runsAsc.value.map(({ id, prompt, status, queueIntent }): SearchEntry & { kind: "run" } => ({
          kind: "run",
          id,
          prompt,
          steers: (status === "queued" && queueIntent === "current_work" && open.activeRunId.value) || undefined,
          state: open.stateFor(id),
          stages: open.stagesOf(id).map((stage) => ({ id: stage.id, state: open.stateFor(stage.id) })),
        }))
      : [],
  );
  /** A comment stands with the turn that it is about, else with the one that was the latest then. */
  const commentsByRun = computed(() =>
    Map.groupBy(
      comments.entries.value,
      ({ runId, at }) => runId ?? open.runsAsc.value.findLast(({ startedAt }) => startedAt <= at)?.id,
    ),
  );
  const commentsOf = (runId: string): SearchEntry[] =>
    (commentsByRun.value.get(runId) ?? []).flatMap(({ id, value: { body } }) => [
      { kind: "message", id, body, runId },
      ...comments.repliesOf(id).map((reply) => ({
        kind: "message" as const,
        id: reply.id,
        body: reply.body,
        runId,
        replyTo: id,
      })),
    ]);

  const unread = computed(() =>
    isWanted.value ? open.runs.value.filter(({ id, status }) => hasEnded(status) && !open.stateFor(id)) : [],
  );
  const isFailed = ({ id }: { id: string }) => open.finished.failed.has(id);
  watch(
    () => visible.value && unread.value.length,
    (count) => count && open.loadAllTranscripts({ again: false }),
    { immediate: true },
  );

  return {
    entries: computed(() => runs.value.flatMap((run) => [run, ...commentsOf(run.id)])),
    /** How many turns and stages are still to be read. */
    unreadCount: computed(() => unread.value.filter((run) => !isFailed(run)).length),
    /** How many could not be read, so that only their prompts are searched. */
    failedCount: computed(() => unread.value.filter(isFailed).length),
  };
}
