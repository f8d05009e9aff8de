/*
 * Follows the toasts about threads through successive thread lists. The toast functions are
 * replaced by a map of what is on screen, so each step reads the result as titles. The first list
 * is the starting point and raises nothing; later lists, the threads in view and clicks on a toast
 * then add or withdraw entries.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { effectScope, nextTick, ref, shallowRef } from "vue";
import { type ToastOptions, toast } from "#kit/toast.ts";
import { listedRun, listedThread, threadId } from "#test/listed-threads.ts";
import type { ThreadSummary } from "../../base/thread-summary.ts";
import { toThreadSummary } from "../../services/threads/to-thread-summary.ts";
import { useAttentionToasts } from "./attention-toasts.ts";

/** What stands on screen, by thread. */
let shown: Map<string, ToastOptions & { title: string }>;
beforeEach(() => {
  shown = new Map();
  // Keyed by id as on screen: a second toast with the same id replaces the first.
  vi.spyOn(toast, "info").mockImplementation((title, options = {}) => {
    shown.set(options.id!, { title, ...options });
    return options.id!;
  });
  vi.spyOn(toast, "dismiss").mockImplementation((id) => void shown.delete(id));
});
afterEach(() => void vi.restoreAllMocks());

const thread = (number: number, ...run: Parameters<typeof listedRun>) =>
  toThreadSummary(listedThread(number, { latestRun: listedRun(...run) }));

function open(first: ThreadSummary[]) {
  const threads = shallowRef<readonly ThreadSummary[]>(first);
  const threadsInView = shallowRef<string[]>([]);
  const openThread = vi.fn();
  // Holds the watchers outside a component, so that the test can stop them itself.
  const scope = effectScope();
  scope.run(() => useAttentionToasts({ threads, userId: ref("me"), threadsInView, openThread }));
  // Replaces the whole list, then waits a tick for the watchers before reading the titles.
  const list = async (...next: ThreadSummary[]) => {
    threads.value = next;
    await nextTick();
    return [...shown.values()].map(({ title }) => title);
  };
  return { list, threadsInView, openThread, scope };
}

test("tells what has come since the first list, until the thread is looked at", async () => {
  const { list, threadsInView, openThread, scope } = open([
    thread(1, "running"),
    thread(2, "queued"),
    thread(3, "running"),
    thread(4, "running", { pendingAsk: "question" }),
  ]);
  const asks = thread(1, "running", { pendingAsk: "permission" });
  // Thread 3 was cancelled, which is not told, and thread 4 was already asking in the first list.
  expect(await list(asks, thread(2, "done"), thread(3, "cancelled"))).toEqual([
    '"Thread 1" needs your approval',
    '"Thread 2" finished',
  ]);
  // With two toasts up, the second one carries the button that dismisses them all.
  expect([...shown.values()].map(({ cancel }) => cancel?.label)).toEqual([undefined, "Dismiss all"]);

  threadsInView.value = [threadId(2)];
  await nextTick();
  expect(shown.size).toBe(1);
  // The action opens the thread and takes its toast away.
  [...shown.values()][0]!.action!.onClick({} as MouseEvent);
  expect([openThread.mock.lastCall, shown.size]).toEqual([[threadId(1)], 0]);

  // The same kind of request from another run is news, so it is told again.
  const again = thread(1, "running", { pendingAsk: "permission", pendingAskRunId: threadId(9) });
  expect(await list(again, thread(2, "error"))).toEqual(['"Thread 1" needs your approval']);
  // Kept from the request's toast, to be called after a newer toast for the same thread has taken
  // its place.
  const { onDismiss } = [...shown.values()][0]!;
  expect(await list(thread(1, "running"))).toEqual([]);
  expect(await list(thread(1, "done"))).toEqual(['"Thread 1" finished']);
  // In a hidden window the one that was withdrawn leaves only now.
  onDismiss!();
  // The late dismissal must not make the newer toast forgotten: looking at the thread still has to
  // remove it.
  threadsInView.value = [threadId(1)];
  await nextTick();
  expect(shown.size).toBe(0);
  scope.stop();
});

// The run is done from the second list on; what holds the message back is `goesOn`, for "later" as
// much as for "working".
test("a thread is finished when nothing follows its answer any more", async () => {
  const { list } = open([thread(1, "running")]);
  const follows = (goesOn: "working" | "later" | null) =>
    toThreadSummary(listedThread(1, { latestRun: listedRun("done"), goesOn }));
  expect(await list(follows("working"))).toEqual([]);
  expect(await list(follows("later"))).toEqual([]);
  expect(await list(follows(null))).toEqual(['"Thread 1" finished']);
  // A review of it, or a merge, from which the person has turned away.
  expect(await list(follows("working"))).toEqual([]);
  // New work had withdrawn the first message, so coming to rest again is told once more.
  expect(await list(follows(null))).toEqual(['"Thread 1" finished']);
});
