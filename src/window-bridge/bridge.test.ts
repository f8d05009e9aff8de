/*
 * Drives the bridge with both of its neighbours faked: main is a function that answers as the test
 * says, and a port is an object whose far end the test holds. The `invoke` tests follow one
 * request out and its answer back, with the failures that the page gets in between. The stream
 * tests announce ports by hand, before or after the reply that names the stream, and then send
 * messages through them. Their clock is fake, so the wait for a port takes no real time.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import type { StreamPort } from "#ipc/stream-client.ts";
import { createBridge } from "./bridge.ts";

const runId = "3f2504e0-4f89-41d3-9a0c-0305e82c3301";
/**
 * Pads the index to the twelve digits of a UUID's last group, so that 1 ends in 000000000001 and
 * the ids differ in nothing else.
 */
const streamIdOf = (index: number) => `00000000-0000-4000-8000-${String(index).padStart(12, "0")}`;

/** A port whose far end the test holds. */
function fakePort() {
  // Until a reader sets its listeners, what the test sends or drops goes nowhere. A test therefore
  // has to await the opening before it sends.
  let message: (data: unknown) => void = () => {};
  let close: () => void = () => {};
  // Closing the port also runs the close listener, so a reader that closes its own port hears of
  // that too and must not report it as a loss.
  const port: StreamPort = {
    start: vi.fn(),
    close: vi.fn(() => close()),
    onMessage(listener) {
      message = listener;
    },
    onClose(listener) {
      close = listener;
    },
  };
  // Both look the listener up when called, so they reach one that was set after this object was
  // made.
  return { port, send: (data: unknown) => message(data), drop: () => close() };
}

/** A bridge over a main process that answers what the test says. */
function bridgeTo(answer: (channel: string, request: unknown) => unknown) {
  // Assigned while `createBridge` runs, since the bridge registers its listener at once. Were that
  // put off, the `announce` returned below would be undefined.
  let announce!: (announcement: unknown, port: StreamPort | undefined) => void;
  // Being async, it turns an answer that throws into a rejection, as `invoke` of the deps
  // promises.
  const sent = vi.fn(async (channel: string, request: unknown) => answer(channel, request));
  const bridge = createBridge({
    invoke: sent,
    onStreamPort(listener) {
      announce = listener;
    },
  });
  // Drops the typed operation names, so that tests can pass names and requests that the compiler
  // would refuse.
  const invoke = bridge.invoke as (operation: unknown, request?: unknown) => Promise<unknown>;
  return { bridge, invoke, sent, announce };
}
const failure = (code: string, message: string) => ({ ok: false, error: { code, message } });

describe("invoke", () => {
  test.each([
    ["an unknown operation", "threads.burn", {}, "Unknown operation."],
    ["a name that every record inherits", "toString", {}, "Unknown operation."],
    ["a name in another case", "App.controller.status", {}, "Unknown operation."],
    ["a missing field", "runs.cancel", undefined, "The request is not valid."],
    ["a field too many", "app.controller.status", { now: true }, "The request is not valid."],
  ])("refuses %s before anything leaves the page", async (_name, operation, request, message) => {
    const { invoke, sent } = bridgeTo(() => null);
    expect(await invoke(operation, request)).toEqual(failure("rejected", message));
    expect(sent).not.toHaveBeenCalled();
  });

  test("sends what the schema made of the request", async () => {
    const { invoke, sent } = bridgeTo(() => ({ ok: true, value: null }));
    // Null counts as no request: the bridge puts {} in its place before the schema sees it, and {}
    // is what main gets.
    await invoke("app.window.close", null);
    expect(sent).toHaveBeenCalledExactlyOnceWith("tarn-local:app.window.close", {});
  });

  test.each([
    ["another value than the operation's", { ok: true, value: 7 }, "Tarnwick sent an unexpected reply."],
    ["an extra field", { ok: true, value: null, at: 1 }, "Tarnwick sent an unexpected reply."],
    ["no envelope at all", undefined, "Tarnwick sent an unexpected reply."],
  ])("keeps %s from the page", async (_name, answer, message) => {
    const { invoke } = bridgeTo(() => answer);
    expect(await invoke("app.window.close")).toEqual(failure("failed", message));
  });

  test("hands main's own failure on unchanged", async () => {
    // `acceptance` is a field that the bridge's own failures lack. It has to survive the check of
    // the envelope.
    const refusal = { ok: false, error: { code: "rejected", message: "No.", acceptance: "rejected" } };
    const { invoke } = bridgeTo(() => refusal);
    expect(await invoke("app.window.close")).toEqual(refusal);
  });

  // An error's message is cut from 600 characters to 500. A raised value that is no Error gives a
  // fixed text, and "odd" itself is not shown.
  test.each([
    ["an error", new Error("x".repeat(600)), "x".repeat(500)],
    ["anything else", "odd", "The request failed."],
  ])("answers with a failure when main raises %s", async (_name, raised, message) => {
    const { invoke } = bridgeTo(() => Promise.reject(raised));
    expect(await invoke("app.window.close")).toEqual(failure("failed", message));
  });
});

describe("streams", () => {
  beforeEach(() => vi.useFakeTimers());
  afterEach(() => vi.useRealTimers());
  const readers = () => ({ onItem: vi.fn(), onEnd: vi.fn(), onError: vi.fn() });
  const opened = { ok: true, value: { streamId: streamIdOf(1) } };

  test("the port may come before the reply or after it", async () => {
    // The early port is parked until `openStream` asks for it; the late one finds a reader already
    // waiting. The two take different ways through the bridge.
    for (const early of [true, false]) {
      const { bridge, announce } = bridgeTo(() => opened);
      const { port, send } = fakePort();
      const handlers = readers();
      if (early) announce({ streamId: streamIdOf(1) }, port);
      const opening = bridge.openStream({ kind: "directory" }, handlers);
      // Lets the reply arrive so that the reader is waiting, and stays far below the ten seconds
      // after which it would give up.
      await vi.advanceTimersByTimeAsync(10);
      if (!early) announce({ streamId: streamIdOf(1) }, port);
      await opening;
      send({ type: "item", payload: { kind: "change", at: 5 } });
      expect(handlers.onItem).toHaveBeenCalledExactlyOnceWith({ kind: "change", at: 5 });
    }
  });

  test("a stream is read as what was opened, whatever becomes of the page's own object", async () => {
    const { bridge, announce } = bridgeTo(() => opened);
    const { port, send } = fakePort();
    const [spec, handlers] = [{ kind: "directory" }, readers()];
    const opening = bridge.openStream(spec as { kind: "directory" }, handlers);
    // The spec was parsed before `openStream` first awaited, so this change comes too late: the
    // item below is still read as one of a directory stream.
    spec.kind = "terminal";
    announce({ streamId: streamIdOf(1) }, port);
    await opening;
    send({ type: "item", payload: { kind: "change", at: 5 } });
    expect(handlers.onItem).toHaveBeenCalledOnce();
  });

  test("a port that does not come within ten seconds fails the stream", async () => {
    const { bridge } = bridgeTo(() => opened);
    // The expectation is attached before the clock moves. Otherwise the promise would reject with
    // nobody listening, and the run would report an unhandled rejection.
    const opening = expect(bridge.openStream({ kind: "directory" }, readers())).rejects.toThrow(
      "The live connection did not arrive.",
    );
    await vi.advanceTimersByTimeAsync(10_000);
    await opening;
  });

  test("a refused stream and a malformed spec reject", async () => {
    const { bridge } = bridgeTo(() => failure("failed", "The window is closing."));
    await expect(bridge.openStream({ kind: "directory" }, readers())).rejects.toThrow("The window is closing.");
    // This one fails in the spec's schema, before main is asked. As `openStream` is async, the
    // throw arrives as a rejection.
    await expect(bridge.openStream({ kind: "replay", runId: "1" }, readers())).rejects.toThrow();
  });

  test("ports that nobody asks for are closed from the 65th on, oldest first", () => {
    const { announce } = bridgeTo(() => opened);
    const ports = Array.from({ length: 65 }, () => fakePort().port);
    for (const [index, port] of ports.entries()) announce({ streamId: streamIdOf(index) }, port);
    // The 65th port makes one more than the 64 that may wait, so the port at index 0 is closed,
    // once, and the others stay open.
    expect(ports.map((port) => vi.mocked(port.close).mock.calls.length)).toEqual([1, ...Array(64).fill(0)]);
  });

  test("a malformed announcement closes its port", () => {
    const { announce } = bridgeTo(() => opened);
    const { port } = fakePort();
    announce({ streamId: "1" }, port);
    // Without a port there is nothing to close, and the call must not throw. The one close counted
    // below belongs to the announcement before.
    announce({ streamId: streamIdOf(1) }, undefined);
    expect(port.close).toHaveBeenCalledOnce();
  });

  const unexpected = (what: string) => ({ kind: "invalid", message: `Tarnwick sent an unexpected ${what}.` });
  test.each<[string, (far: ReturnType<typeof fakePort>) => void, unknown]>([
    ["its end", (far) => far.send({ type: "end" }), "end"],
    [
      "an error as it was sent",
      (far) => far.send({ type: "error", kind: "not-found", message: "Gone." }),
      { kind: "not-found", message: "Gone." },
    ],
    [
      "an error of an unknown kind",
      (far) => far.send({ type: "error", kind: "odd", message: "" }),
      unexpected("message"),
    ],
    ["an item of another kind of stream", (far) => far.send({ type: "item", payload: { seq: 1 } }), unexpected("item")],
    ["a lost port", (far) => far.drop(), { kind: "transient", message: "The live connection closed." }],
  ])("a reader is told once of %s, and of nothing after it", async (_name, happen, expected) => {
    // The reply names the same stream id whatever kind is asked for; the kind passed to
    // `openStream` decides how items are checked.
    const { bridge, announce } = bridgeTo(() => opened);
    const far = fakePort();
    const handlers = readers();
    announce({ streamId: streamIdOf(1) }, far.port);
    await bridge.openStream({ kind: "replay", runId }, handlers);
    happen(far);
    // A second end and a lost port follow whatever the row did. Neither may reach the reader, nor
    // close the port again.
    far.send({ type: "end" });
    far.drop();
    // `onEnd` calls become the word "end" and `onError` calls their argument, so one list shows
    // both that the right handler ran and that no other call was made.
    expect([...handlers.onEnd.mock.calls.map(() => "end"), ...handlers.onError.mock.calls.flat()]).toEqual([expected]);
    expect(far.port.close).toHaveBeenCalledOnce();
  });

  test("a reader that closes hears nothing more, and one that fails keeps its stream", async () => {
    const { bridge, announce } = bridgeTo(() => opened);
    const far = fakePort();
    const handlers = readers();
    // Throws on both items. The second call shows that the first fault did not stop the stream,
    // and the empty list below that it was not reported as a stream error.
    handlers.onItem.mockImplementation(() => {
      throw new Error("a fault of the page");
    });
    announce({ streamId: streamIdOf(1) }, far.port);
    const reader = await bridge.openStream({ kind: "directory" }, handlers);
    far.send({ type: "item", payload: { kind: "change", at: 5 } });
    far.send({ type: "item", payload: { kind: "change", at: 6 } });
    reader.close();
    far.send({ type: "end" });
    expect(handlers.onItem).toHaveBeenCalledTimes(2);
    expect([handlers.onEnd, handlers.onError].flatMap((handler) => handler.mock.calls)).toEqual([]);
  });
});
