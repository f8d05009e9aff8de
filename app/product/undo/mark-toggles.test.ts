/*
 * Runs the pin toggle over a small board whose store and refresh are mocks. `open` keeps the
 * stored threads apart from the rows on screen, so a test can tell what a patch shows from what a
 * refresh has read. Fake timers carry the tests past the time in which a stored change still wins
 * over older lists. The undo is reached through the shared undo stack, as the keyboard would reach
 * it.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { effectScope, shallowRef } from "vue";
import { toast } from "#kit/toast.ts";
import { listedThread, threadId } from "#test/listed-threads.ts";
import type { ThreadSummary } from "../shell/base/thread-summary.ts";
import { toThreadSummary } from "../shell/services/threads/to-thread-summary.ts";
import { usePinToggle } from "./mark-toggles.ts";
import { hasUndo, undoNewest } from "./undo-stack.ts";

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(toast, "dismiss").mockReturnValue(); // there is no page that it could leave
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.useRealTimers();
});

/**
 * Takes the numbers of the pinned threads out of 1 to 3: `open([2, 3])` lists all three,
 * `open([])` only the first.
 */
function open(pinned: number[]) {
  const stored = [1, 2, 3].map((number) => listedThread(number, { isPinned: pinned.includes(number) }));
  /** A board that lists what is pinned, and the first thread always. */
  const read = () => stored.filter(({ id, isPinned }) => isPinned || id === threadId(1)).map(toThreadSummary);
  const rows = shallowRef<readonly ThreadSummary[]>(read());
  // Changes the stored thread and not the rows, so the screen follows only through a patch or a
  // refresh.
  const setPinned = vi.fn(async (id: string, value: boolean) => {
    stored.find((thread) => thread.id === id)!.isPinned = value;
  });
  const refresh = vi.fn(async () => {
    rows.value = read();
  });
  const failed = vi.spyOn(toast, "error");
  // The toggle sets up a watcher and a cleanup, which need a scope outside a component.
  const toggles = effectScope(true).run(() => usePinToggle(rows, refresh, { service: { setPinned } }))!;
  // Cutting seven characters off the title leaves the number, as in "2 pinned".
  const shown = () => rows.value.map(({ title, isPinned }) => `${title.slice(7)}${isPinned ? " pinned" : ""}`);
  const row = (number: number) => rows.value.find(({ id }) => id === threadId(number))!;
  return { ...toggles, rows, read, setPinned, refresh, failed, shown, row };
}

test("a pin shows at once, also over a list that was read before it", async () => {
  const { togglePin, pinningIds, setPinned, rows, read, shown, row } = open([]);
  const before = read();
  const done = togglePin(row(1));
  expect(shown()).toEqual(["1 pinned"]);
  expect(pinningIds.value.has(threadId(1))).toBe(true);
  // A second press during the first is ignored; otherwise it would unpin again and the store would
  // be called twice.
  void togglePin(row(1));
  // A list from before the pin arrives late, and the patch is laid over it at once.
  rows.value = before;
  expect(shown()).toEqual(["1 pinned"]);
  await done;
  expect(setPinned.mock.calls).toEqual([[threadId(1), true]]);
  expect([pinningIds.value.size, hasUndo()]).toEqual([0, false]);
  // Ten seconds outlast the three for which the patch is kept, so the same old list now shows as
  // it is.
  await vi.advanceTimersByTimeAsync(10_000);
  rows.value = before;
  expect(shown()).toEqual(["1"]);
});

test("a row that has left the list with its pin comes back to its place", async () => {
  const { togglePin, setPinned, refresh, shown, row } = open([2, 3]);
  await togglePin(row(2));
  await vi.advanceTimersByTimeAsync(10_000);
  expect(shown()).toEqual(["1", "3 pinned"]);

  // The store never answers, so the row can only come back through the patch, and the refresh
  // count stays at the one from unpinning.
  setPinned.mockImplementationOnce(() => new Promise(() => {}));
  undoNewest();
  expect(shown()).toEqual(["1", "2 pinned", "3 pinned"]);
  expect([hasUndo(), refresh.mock.calls.length]).toEqual([false, 1]);
});

test("what was refused is taken back and told", async () => {
  const { togglePin, pinningIds, setPinned, refresh, failed, shown, row } = open([1]);
  setPinned.mockRejectedValueOnce(new Error("The disk is full."));
  await togglePin(row(1));
  expect(shown()).toEqual(["1 pinned"]);
  expect(failed.mock.lastCall).toEqual(["Could not unpin thread", { description: "The disk is full." }]);
  expect([refresh.mock.calls.length, pinningIds.value.size, hasUndo()]).toEqual([0, 0, false]);

  await togglePin(row(1));
  setPinned.mockRejectedValueOnce(new Error("Still full."));
  undoNewest();
  // `undoNewest` hands back no promise to await; advancing by zero lets the refusal run through to
  // its toast.
  await vi.advanceTimersByTimeAsync(0);
  expect(failed.mock.lastCall).toEqual(["Could not undo", { description: "Still full." }]);
  expect(shown()).toEqual(["1"]);
});

test("a thread that is in no list changes itself, and a failed refresh is told apart", async () => {
  const { togglePin, refresh } = open([]);
  const warned = vi.spyOn(toast, "warning");
  // Thread 3 is not pinned and so not on the board, which leaves no row to patch.
  const elsewhere = toThreadSummary(listedThread(3));
  refresh.mockRejectedValueOnce(new Error("Gone."));
  await togglePin(elsewhere);
  expect(elsewhere.isPinned).toBe(true);
  expect(warned.mock.lastCall).toEqual(["Thread pinned, but the board could not refresh", { description: "Gone." }]);
});
