/*
 * Drives Admission through its close under fake timers, so that time limits pass without real
 * waiting. The tests start operations and closers, begin the close without awaiting it, and then
 * step the clock or settle promises by hand to see what the close still waits for. They check that
 * admission ends at once, that the database goes last, and that failures end up in the report or
 * the log.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { CONTROLLER_CLOSE_MS } from "#ipc/quit-budget.ts";
import { Admission, COPY_INTERRUPTED } from "./admission.ts";

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

function open() {
  const closeDatabase = vi.fn();
  const log = vi.fn();
  return { admission: new Admission({ closeDatabase, log }), closeDatabase, log };
}

test("a close refuses new work at once, waits for admitted work, and closes the database last", async () => {
  const { admission, closeDatabase, log } = open();
  const copy = Promise.withResolvers<string>();
  const copied = admission.admit(() => copy.promise);
  // Admit runs the action in a microtask, so this throw becomes a rejection of the returned
  // promise. The close below starts in the same tick, before the failed flight leaves the set,
  // which is why the drain still finds it and logs it.
  const failed = admission.admit(() => {
    throw new Error("No such thread.");
  });
  expect(admission.isBusy).toBe(true);

  const closing = admission.close();
  expect(admission.isClosing).toBe(true);
  expect(admission.interrupt.reason).toEqual(new Error(COPY_INTERRUPTED));
  const late = vi.fn();
  await expect(admission.admit(late)).rejects.toThrow("The local controller is closing.");
  await expect(failed).rejects.toThrow("No such thread.");
  // Only closers have a time limit. An admitted operation is waited for even ten limits later, and
  // the database stays open until then.
  await vi.advanceTimersByTimeAsync(10 * CONTROLLER_CLOSE_MS);
  expect(closeDatabase).not.toHaveBeenCalled();

  copy.resolve("copied");
  expect(await copied).toBe("copied");
  expect(await closing).toEqual({ failures: [] });
  expect(await admission.close()).toBe(await closing);
  expect(closeDatabase).toHaveBeenCalledOnce();
  expect(late).not.toHaveBeenCalled();
  expect(log.mock.calls).toEqual([
    ["Controller close: an admitted operation had failed.", new Error("No such thread.")],
  ]);
});

test("closers run side by side, and those that fail or hang are reported in their order", async () => {
  const { admission, closeDatabase } = open();
  const closed = vi.fn();
  closeDatabase.mockImplementation(() => {
    throw new Error("Busy.");
  });
  admission.registerCloser("hangs", () => new Promise(() => {}));
  admission.registerCloser("throws", () => {
    throw new Error("Gone.");
  });
  admission.registerCloser("rejects", () => Promise.reject("text"));
  admission.registerCloser("closes", closed);

  const closing = admission.close();
  // Advancing by zero only flushes microtasks, which is enough to start the closers. The last one
  // has run although the first still hangs.
  await vi.advanceTimersByTimeAsync(0);
  expect(closed).toHaveBeenCalledOnce();
  await vi.advanceTimersByTimeAsync(CONTROLLER_CLOSE_MS);
  expect(await closing).toEqual({
    failures: [
      { name: "hangs", reason: new Error("hangs did not close within 9250 ms.") },
      { name: "throws", reason: new Error("Gone.") },
      { name: "rejects", reason: "text" },
      { name: "database", reason: new Error("Busy.") },
    ],
  });
  expect(vi.getTimerCount()).toBe(0);
});

test("what a starting close wakes finds it closing already", async () => {
  const { admission } = open();
  const woken = Promise.withResolvers<Promise<unknown>>();
  // The listener runs synchronously inside close(). It is refused only because the closing mark is
  // set before the abort; in the other order this would resolve to "in".
  admission.interrupt.addEventListener("abort", () => woken.resolve(admission.admit(() => "in")));
  void admission.close();
  await expect(woken.promise).rejects.toThrow("The local controller is closing.");
});
