/*
 * Checks how listeners share one directory stream and when it is opened again. Fake timers make
 * the waits between attempts exact, and the bridge's list of streams shows how often the directory
 * was opened.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { scriptedBridge } from "#test/scripted-bridge.ts";
import { DirectoryChanges } from "./directory-changes.ts";

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

const change = { at: 1, kind: "change" };

async function follow() {
  const bridge = scriptedBridge();
  const directory = new DirectoryChanges(bridge);
  const listener = vi.fn();
  const stop = directory.subscribe(listener);
  // Lets the stream open before a test feeds it.
  await vi.advanceTimersByTimeAsync(0);
  return { bridge, directory, listener, stop };
}

test("one stream serves every listener, and ends with the last of them", async () => {
  const { bridge, directory, listener, stop } = await follow();
  // Unsubscribes from within its own call, so it hears the first change only, while the other
  // listener hears both.
  const other = vi.fn(() => stopOther());
  const stopOther = directory.subscribe(other);
  bridge.stream("directory").item(change);
  await vi.advanceTimersByTimeAsync(0);
  bridge.stream("directory").item(change);
  await vi.advanceTimersByTimeAsync(0);
  expect([listener, other].map(({ mock }) => mock.calls.length)).toEqual([2, 1]);

  stop();
  // Stopping twice must do no harm.
  stop();
  // Longer than the longest wait of ten seconds, so a stream opened again by mistake would show up
  // in the list.
  await vi.advanceTimersByTimeAsync(20_000);
  expect(bridge.streams.map(({ closed }) => closed)).toEqual([true]);
});

test("a listener's fault costs the others nothing", async () => {
  const reported = vi.spyOn(console, "error").mockReturnValue();
  const { bridge, directory, listener } = await follow();
  listener.mockImplementation(() => {
    throw new Error("Oops");
  });
  const other = vi.fn();
  directory.subscribe(other);
  bridge.stream("directory").item(change);
  await vi.advanceTimersByTimeAsync(0);
  expect(other).toHaveBeenCalledOnce();
  expect(reported).toHaveBeenCalledOnce();
  // The error stayed with the listener; had it reached the reading loop, the stream would have
  // been closed.
  expect(bridge.stream("directory").closed).toBe(false);
  reported.mockRestore();
});

test("each failure in a row doubles the wait up to ten seconds, and an item ends the row", async () => {
  const { bridge } = await follow();
  // Doubling from 500 would give 16,000 at the sixth failure, which is cut to 10,000.
  for (const wait of [500, 1_000, 2_000, 4_000, 8_000, 10_000, 10_000]) {
    const opened = bridge.streams.length;
    bridge.stream("directory").fail("transient");
    // One millisecond short of the wait, nothing may have been opened yet.
    await vi.advanceTimersByTimeAsync(wait - 1);
    expect(bridge.streams).toHaveLength(opened);
    await vi.advanceTimersByTimeAsync(1);
    expect(bridge.streams).toHaveLength(opened + 1);
  }
  const opened = bridge.streams.length;
  bridge.stream("directory").item(change);
  // A stream that ends without an error is opened again too, after the first wait of 500 because
  // the item reset the count.
  bridge.stream("directory").end();
  await vi.advanceTimersByTimeAsync(500);
  expect(bridge.streams).toHaveLength(opened + 1);
});

test("a lasting failure ends the reading until everyone has left and someone comes again", async () => {
  const { bridge, directory, stop } = await follow();
  bridge.stream("directory").fail("forbidden");
  await vi.advanceTimersByTimeAsync(20_000);
  // Joining while the first listener is still there does not start the reading again.
  const stopOther = directory.subscribe(() => {});
  await vi.advanceTimersByTimeAsync(20_000);
  expect(bridge.streams).toHaveLength(1);

  stop();
  stopOther();
  directory.subscribe(() => {});
  await vi.advanceTimersByTimeAsync(0);
  expect(bridge.streams).toHaveLength(2);
});
