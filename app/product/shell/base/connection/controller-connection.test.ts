/*
 * Tests createControllerStatus with fake timers and a bridge that plays back a list of statuses
 * and errors. Several tests call refresh by hand, so that each answer is applied at a known point,
 * while the polling test leaves that to start and its timer. The fake also keeps the handlers it
 * was given for each stream, through which a test can send items and failures and see whether the
 * window still listens.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { reactive } from "vue";
import type { ControllerStatus } from "#ipc/controller-status.ts";
import type { WindowBridge } from "#ipc/window-bridge.ts";
import { createControllerStatus } from "./controller-connection.ts";

const threadId = "3f2504e0-4f89-41d3-9a0c-0305e82c3301";
/**
 * What a directory stream hears on a restart. For a terminal the sentence ends differently, since
 * no shell is reconnected.
 */
const restartFailure = { kind: "transient", message: "The local controller restarted. Reconnecting…" };
const status = (state: ControllerStatus["state"], generation: number, attempt = 0): ControllerStatus => ({
  state,
  generation,
  attempt,
  canRetry: false,
});

/** A bridge that answers the next status, and keeps what the window gave its streams. */
function fakeBridge(answers: (ControllerStatus | Error)[]) {
  const streams: { handlers: Record<"onItem" | "onEnd" | "onError", (value?: unknown) => void>; closed: boolean }[] =
    [];
  const bridge = {
    invoke: vi.fn(async () => {
      // Earlier answers are used up, and the last one is repeated for as long as the test asks.
      const next = answers.length > 1 ? answers.shift()! : answers[0]!;
      if (next instanceof Error) throw next;
      return { ok: true, value: next };
    }),
    async openStream(_spec: unknown, handlers: never) {
      const stream = { handlers, closed: false };
      streams.push(stream);
      return {
        close() {
          stream.closed = true;
        },
      };
    },
  } as unknown as WindowBridge;
  return { bridge, streams };
}
const readers = () => ({ onItem: vi.fn(), onEnd: vi.fn(), onError: vi.fn() });

// The fixed time is what a change sent to an activity stream carries as its at.
beforeEach(() => vi.useFakeTimers({ now: 1_000 }));
afterEach(() => vi.useRealTimers());

describe("restarts", () => {
  // The number is how often the handler must run. A first connected status with generation 2, or
  // with an attempt above 0, counts as a restart although this window saw no earlier connection.
  // In the fourth row the recovering status runs nothing, and the move from generation 1 to 2 runs
  // the handler once.
  test.each([
    ["the first start", [status("connected", 1)], 0],
    ["a window that loads after a restart", [status("connected", 2)], 1],
    ["a window that loads soon after a restart attempt", [status("connected", 1, 1)], 1],
    ["a restart in its lifetime", [status("connected", 1), status("recovering", 1, 1), status("connected", 2, 1)], 1],
    ["an unchanged connection", [status("connected", 1), status("connected", 1)], 0],
  ])("%s runs the recovery as often as it should", async (_name, answers, times) => {
    // The fake shifts answers off the array it gets, while the loop below walks the row itself, so
    // the fake works on a copy.
    const connection = createControllerStatus(fakeBridge([...answers]).bridge);
    const recovered = vi.fn();
    connection.onRecovered(recovered);
    for (const _ of answers) await connection.refresh();
    expect(recovered).toHaveBeenCalledTimes(times);
  });

  test("open streams fail before any service refreshes, and hear nothing afterwards", async () => {
    const { bridge, streams } = fakeBridge([status("connected", 1), status("connected", 2)]);
    const connection = createControllerStatus(bridge);
    await connection.refresh();
    const order: string[] = [];
    const reader = readers();
    reader.onError.mockImplementation(() => order.push("stream"));
    connection.onRecovered(() => order.push("recovery"));
    await connection.bridge.openStream({ kind: "directory" }, reader);
    await connection.refresh();
    // Both calls come after the restart has closed the stream. The wrapped handlers drop them, so
    // onError keeps its single call with the message about the restart.
    streams[0]!.handlers.onItem({});
    streams[0]!.handlers.onError({ kind: "transient", message: "closed" });
    expect(order).toEqual(["stream", "recovery"]);
    expect(reader.onError).toHaveBeenCalledExactlyOnceWith(restartFailure);
    expect(reader.onItem).not.toHaveBeenCalled();
    expect(streams[0]!.closed).toBe(true);
  });

  test("activity streams opened after a restart begin with a change, others do not", async () => {
    const connection = createControllerStatus(fakeBridge([status("connected", 2)]).bridge);
    await connection.refresh();
    const [activity, thread] = [readers(), readers()];
    await connection.bridge.openStream({ kind: "threadActivity", threadId }, activity);
    await connection.bridge.openStream({ kind: "thread", threadId, cursors: [] }, thread);
    // The change is sent in a microtask and not during the opening itself; this gives it a turn
    // before the check.
    await Promise.resolve();
    expect(activity.onItem).toHaveBeenCalledExactlyOnceWith({ kind: "change", at: 1_000, threadId });
    expect(thread.onItem).not.toHaveBeenCalled();
  });
});

test("what leaves the page can be copied, though services pass what their components show", async () => {
  const { bridge } = fakeBridge([status("connected", 1)]);
  const connection = createControllerStatus(bridge);
  const shown = reactive({ intent: { prompt: "Go" }, attachments: [{ name: "a.png" }] });
  const request = { runId: threadId, threadId, ...shown, sentAt: new Date(5) };
  await connection.bridge.invoke("runs.submit", request as never);
  // structuredClone throws on a reactive proxy, so this also proves that the nested objects were
  // copied as plain ones. The Date passes through as it is, because plainCopy rebuilds just arrays
  // and plain objects.
  expect(structuredClone(vi.mocked(bridge.invoke).mock.lastCall![1])).toEqual(request);
});

test("a failed read shows as disconnected without a retry, until the next one succeeds", async () => {
  const { bridge } = fakeBridge([status("connected", 3), new Error("gone"), status("connected", 3)]);
  const connection = createControllerStatus(bridge);
  await connection.refresh();
  await connection.refresh();
  // A failed read replaces the state and canRetry alone; generation 3 stays from the last good
  // answer.
  expect(connection.status.value).toEqual(status("disconnected", 3));
  await connection.refresh();
  expect(connection.status.value.state).toBe("connected");
});

test("polls a period after each answer, never two at once, until it is stopped", async () => {
  const { bridge } = fakeBridge([status("connected", 1)]);
  const connection = createControllerStatus(bridge);
  connection.start();
  // The second start must change nothing while polling already runs.
  connection.start();
  await vi.advanceTimersByTimeAsync(2_500);
  // One read happens at the start, one after 1000 ms and one after 2000 ms; the next would be due
  // at 3000 ms.
  expect(bridge.invoke).toHaveBeenCalledTimes(3);
  connection.stop();
  await vi.advanceTimersByTimeAsync(5_000);
  expect(bridge.invoke).toHaveBeenCalledTimes(3);
});
