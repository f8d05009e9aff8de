/*
 * Walks `LocalWorkQueue` through pausing, resuming, cancelling and closing, and compares the ids
 * of active and waiting work after the steps that move them. Work is released through the
 * functions that admission returned, so each test keeps these for later.
 */
import { expect, test, vi } from "vitest";
import { LocalWorkQueue } from "./work-queue.ts";

const STOPPED = "This work was stopped before it started.";
const item = (id: string) => ({ id, threadId: "t", label: "Run" });
const ids = (queue: LocalWorkQueue) => {
  const { active, waiting } = queue.status();
  return [active.map(({ id }) => id).join(""), waiting.map(({ id }) => id).join("")];
};

test("work waits while the queue is paused, and starts in the order in which it came", async () => {
  const changed = vi.fn();
  const queue = new LocalWorkQueue(changed);
  queue.pause();
  const started: string[] = [];
  // Each `acquire` joins the queue before its first wait, so a, b and c are all waiting, in this
  // order, by the time `map` returns.
  const all = ["a", "b", "c"].map(async (id) => {
    const release = await queue.acquire(item(id));
    started.push(id);
    return release;
  });
  const survivor = queue.adopt(item("s"));
  expect(ids(queue)).toEqual(["s", "abc"]);
  // Refused with null rather than queued: the queue is paused and others wait. An id that is
  // already known throws instead, whether it waits, as b does here, or is active, as further down.
  expect(queue.tryAcquire(item("d"))).toBeNull();
  await expect(queue.acquire(item("b"))).rejects.toThrow("Work is already admitted.");

  queue.resume();
  const [release] = await Promise.all(all);
  expect([started, ids(queue)]).toEqual([
    ["a", "b", "c"],
    ["sabc", ""],
  ]);
  expect(() => queue.tryAcquire(item("b"))).toThrow("Work is already admitted.");

  release!();
  const again = queue.tryAcquire(item("a"));
  changed.mockClear();
  // The second call of a's old release must not end the new admission. The queue compares item
  // objects, not ids, and `item` builds a new one each time.
  release!();
  expect(changed).not.toHaveBeenCalled();
  survivor();
  expect(ids(queue)).toEqual(["bca", ""]);
  again!();
  expect(ids(queue)).toEqual(["bc", ""]);
});

test("work that is called off or closed out never starts", async () => {
  const queue = new LocalWorkQueue();
  const active = await queue.acquire(item("a"));
  queue.pause();
  const [first, second] = [new AbortController(), new AbortController()];
  const calledOff = queue.acquire(item("b"), first.signal);
  const closedOut = queue.acquire(item("c"), second.signal);
  // Takes only b out of the queue; c has a signal of its own and goes on waiting.
  first.abort();
  await expect(calledOff).rejects.toThrow(STOPPED);
  await expect(queue.acquire(item("d"), first.signal)).rejects.toThrow(STOPPED);
  expect(ids(queue)).toEqual(["a", "c"]);

  queue.close();
  await expect(closedOut).rejects.toThrow(STOPPED);
  // Resuming does not reopen a closed queue. Work that was active stays listed until its own
  // release, which still works after the close.
  queue.resume();
  await expect(queue.acquire(item("d"))).rejects.toThrow(STOPPED);
  expect([queue.tryAcquire(item("d")), queue.closedForNewWork, ids(queue)]).toEqual([null, true, ["a", ""]]);
  active();
  expect(ids(queue)).toEqual(["", ""]);
});
