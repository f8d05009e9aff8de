/*
 * Collects the attachments of a thread's runs in one map, filled by pages and by readings of
 * single runs. Both kinds of reading wait in the same promise queue and end in `merge`, which
 * swaps in a new map. A watcher on activity and run statuses starts the first page and later
 * readings, while the live reading and the batch's change notices ask for single runs. Readings of
 * single runs do nothing before the first page has arrived, and disposing the scope aborts
 * whatever still waits.
 */
import { onScopeDispose, ref, shallowRef, watch } from "vue";
import type { LocalProducedAttachment } from "#ipc/artifacts.ts";
import type { ConversationRun } from "#shared/product/conversation.ts";
import { hasEnded, isAtWork } from "#shared/product/run-status.ts";
import { failureMessage } from "../../shell/base/status/failure-message.ts";
import { withAttachmentTimeout } from "../../shell/services/workspace/attachment-timeout.ts";
import type { AttachmentsService } from "../../shell/services/workspace/attachments-service.ts";
import { recordingsFirst } from "../../transcript/attachments/attachment-groups.ts";
import { SETTLE_MS, useLiveReading } from "../../transcript/attachments/live-reading.ts";

/** How many runs one page covers. */
const PAGE = 20;

type Produced = readonly LocalProducedAttachment[];
type Fresh = { runId: string; items: Produced };
type ThreadAttachmentsOptions = {
  threadId: string;
  runs: () => readonly Pick<ConversationRun, "id" | "status">[];
  /** Someone looks at them. */
  active: () => boolean;
  service: Pick<AttachmentsService, "threadAttachments" | "runAttachments" | "batch">;
};

/** What the runs of a thread produced: the oldest first, a page at a time, and kept up to date while they work. */
export function useThreadAttachments({ threadId, runs, active, service }: ThreadAttachmentsOptions) {
  const produced = shallowRef<ReadonlyMap<string, Produced>>(new Map());
  const totalCount = ref(0);
  const nextCursor = ref<string | null>(null);
  const hasLoaded = ref(false);
  const loading = ref(false);
  const error = ref<string | null>(null);
  const life = new AbortController();

  /** One reading after the other, so that none undoes what another found. */
  let last: Promise<void> = Promise.resolve();
  // `read` has to handle its own errors: a rejection would stay in `last`, and `then` would skip
  // the readings queued after it.
  const inTurn = (read: () => Promise<void>): Promise<void> => {
    last = last.then(read);
    return last;
  };
  // Disposal makes running calls reject, and nobody needs to hear of that.
  const fail = (reason: unknown) => {
    if (!life.signal.aborted) error.value = failureMessage(reason, "Try again.");
  };

  // `direct` asks the service for this one run, under a timeout; otherwise the request goes
  // through the batch. Failed items are left out either way.
  async function readRun(runId: string, { direct, signal }: { direct: boolean; signal: AbortSignal }): Promise<Fresh> {
    const items = direct
      ? await withAttachmentTimeout((given) => service.runAttachments(runId, { signal: given }), signal)
      : await service.batch.load(runId, signal);
    return { runId, items: items.filter(({ failed }) => !failed) };
  }

  // Replaces the items of each run as a whole, so an empty answer clears them. A run that left the
  // thread while it was read is not added. The map is copied because a shallowRef does not notice
  // changes inside it.
  function merge(fresh: readonly Fresh[]): void {
    const merged = new Map(produced.value);
    for (const { runId, items } of fresh) {
      if (runs().some(({ id }) => id === runId)) merged.set(runId, recordingsFirst(items));
    }
    produced.value = merged;
  }
  /** A page stands by each run that revised it. */
  const countShown = () => new Set([...produced.value.values()].flatMap((items) => items.map(({ id }) => id))).size;

  const loadMore = () =>
    inTurn(async () => {
      // Checked when the turn comes, since the panel may have been hidden or disposed while this
      // waited.
      if (!active() || life.signal.aborted) return;
      loading.value = true;
      error.value = null;
      try {
        // Only the first page brings the working runs along, as they may lie many pages further
        // on. With 45 runs of which the last one works, 21 are there at once: twenty from the page
        // and that one.
        const working = hasLoaded.value ? [] : runs().filter(({ status }) => isAtWork(status));
        const read = await Promise.allSettled(
          working.map(({ id }) => readRun(id, { direct: false, signal: life.signal })),
        );
        const page = await withAttachmentTimeout(
          (signal) => service.threadAttachments({ threadId, cursor: nextCursor.value, limit: PAGE }, { signal }),
          life.signal,
        );
        // The page comes last and so wins for a run that is in both. A working run that could not
        // be read is passed over here, without failing the page.
        merge([...read.flatMap((result) => (result.status === "fulfilled" ? result.value : [])), ...page.groups]);
        totalCount.value = Math.max(page.totalCount, countShown());
        // Moves on only after success, so a failed page is asked for again with the same cursor.
        // Null means the first page before loading and no further page afterwards; ask `hasMore`
        // before calling again.
        nextCursor.value = page.nextCursor;
        hasLoaded.value = true;
      } catch (reason) {
        fail(reason);
      }
      loading.value = false;
    });

  const readAgain = (runIds: readonly string[], direct: boolean, signal = life.signal) =>
    inTurn(async () => {
      if (!active() || !hasLoaded.value || signal.aborted || runIds.length === 0) return;
      const read = await Promise.allSettled(runIds.map((runId) => readRun(runId, { direct, signal })));
      // Answers that arrive after the abort are dropped, and the earlier error stays.
      if (signal.aborted) return;
      error.value = null;
      // One failed run does not hold back the others: its error is shown, its old items stay, and
      // the rest is merged.
      for (const result of read) if (result.status === "rejected") fail(result.reason);
      // Taken before the merge for the difference. With all pages read, going from 3 to 4 items
      // raises a total of 3 to 4; with pages left, a total of 45 stays 45 when 20 shown items
      // become 21.
      const before = countShown();
      merge(read.flatMap((result) => (result.status === "fulfilled" ? result.value : [])));
      // What a page still to come holds is counted already.
      if (nextCursor.value === null) totalCount.value += countShown() - before;
      else totalCount.value = Math.max(totalCount.value, countShown());
    });

  useLiveReading(
    () => (active() ? runs().map(({ status }) => status) : []),
    (signal) => {
      const working = runs().filter(({ status }) => isAtWork(status));
      return readAgain(
        working.map(({ id }) => id),
        false,
        signal,
      );
    },
  );

  // The statuses at the last pass in view. Hidden passes return before updating it, so the next
  // visible one compares with what was known before.
  let seen = new Map<string, ConversationRun["status"]>();
  let settling: ReturnType<typeof setTimeout> | undefined;
  // Ids and statuses are joined into a string, so a new array with the same content triggers
  // nothing.
  watch(
    [
      active,
      () =>
        runs()
          .map(({ id, status }) => `${id} ${status}`)
          .join(),
    ],
    ([isActive], [wasActive]) => {
      // Any change cancels the pending timer, so it has to be remembered that one was due, or a
      // second change would lose the settled reading.
      const wasSettling = settling !== undefined;
      clearTimeout(settling);
      settling = undefined;
      if (!isActive) return;
      const before = seen;
      seen = new Map(runs().map(({ id, status }) => [id, status]));
      if (!hasLoaded.value) return void loadMore();
      const changed = runs().filter(({ id, status }) => !wasActive || before.get(id) !== status);
      const ended = changed.some(({ id, status }) => hasEnded(status) && !hasEnded(before.get(id) ?? "queued"));
      // On coming back into view all runs count as changed, but only those already shown are read;
      // the others wait for their page.
      const changedIds = changed.map(({ id }) => id).filter((id) => wasActive || produced.value.has(id));
      void readAgain(changedIds, true);
      if (!ended && !wasSettling) return;
      // Reads what is shown once more after the pause, since output may still arrive after a run's
      // end. The set keeps a run from being read twice.
      settling = setTimeout(() => {
        settling = undefined;
        void readAgain([...new Set([...changedIds, ...produced.value.keys()])], true);
      }, SETTLE_MS);
    },
    { immediate: true },
  );
  // The batch also reports runs that are not in this thread.
  const forget = service.batch.onChange((runId) => {
    if (runs().some(({ id }) => id === runId)) void readAgain([runId], true);
  });
  onScopeDispose(() => {
    life.abort();
    clearTimeout(settling);
    forget();
  });

  return {
    produced,
    totalCount,
    /** There is another page. */
    hasMore: () => nextCursor.value !== null,
    hasLoaded,
    loading,
    error,
    loadMore,
    /** Reads all that is known of what a run produced. */
    readDetails: (runId: string) => readAgain([runId], false),
  };
}
