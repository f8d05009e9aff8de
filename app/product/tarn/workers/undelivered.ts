/*
 * Works out which accepted threads still have changes to bring into the project, and keeps the
 * findings in a map by thread id. It looks when the list of accepted workers changes, and again at
 * a single thread when that one reports a change.
 */
import { shallowRef, watch } from "vue";
import type { ThreadBoardState } from "#shared/product/thread-vocabulary.ts";
import { onThreadActivity } from "../../shell/base/shell-layout.ts";
import type { ThreadSummary } from "../../shell/base/thread-summary.ts";
import type { StagedWorker } from "./worker-stages.ts";

/** What is left to do with work that is not in the person's project yet. */
export type Undelivered = { standing: string; nextStep: string | null };

/**
 * A state without an entry leaves nothing to deliver, and undeliveredOf gives null for it.
 */
const standings: { [State in ThreadBoardState]?: string } = {
  uncommitted: "not committed",
  unapplied: "not applied",
  "committed-no-pr": "not merged",
  "pr-needs-update": "not merged",
  "pr-open": "not merged",
  "merged-followup": "not all merged",
};

export function undeliveredOf(thread: ThreadSummary | null): Undelivered | null {
  const standing = thread && standings[thread.boardState];
  return standing ? { standing, nextStep: thread.boardExplanation.nextStep } : null;
}

/** Which of the accepted workers' threads hold work that is not in the person's project yet. */
export function useUndelivered(
  workers: () => readonly StagedWorker[],
  find: (threadId: string) => Promise<ThreadSummary | null>,
) {
  const known = shallowRef<ReadonlyMap<string, Undelivered | null>>(new Map());
  const accepted = () =>
    workers().flatMap(({ id, reviewState, stage }) => (stage === "done" && reviewState === "resolved" ? id : []));
  const look = async (ids: readonly string[]) => {
    try {
      const found = await Promise.all(ids.map(async (id) => [id, undeliveredOf(await find(id))] as const));
      // known is read after the await, so looks that overlap keep each other's findings. One
      // failed lookup drops its whole batch and leaves the earlier findings.
      known.value = new Map([...known.value, ...found]);
    } catch (error) {
      console.warn("Could not find out which accepted work is still to be merged", error);
    }
  };
  // The ids are joined to a string, so that a fresh array of the same workers starts no new look.
  watch(
    () => accepted().join(),
    () => look(accepted()),
    { immediate: true },
  );
  onThreadActivity(({ kind, threadId }) => {
    if (kind === "change") void look(accepted().filter((id) => id === threadId));
  });
  return known;
}
