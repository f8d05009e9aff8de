/*
 * Exercises the terminal client and the service above it against a scripted bridge, which answers
 * requests, records them and lets a test feed the output stream by hand. Time is faked, so batched
 * input, retries and acknowledgements move only when a test advances the clock. The cases follow a
 * session from opening through typing and output to its exit or close, and mostly judge it by the
 * requests that the bridge has recorded.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { fail, type ScriptedAnswers, scriptedBridge } from "#test/scripted-bridge.ts";
import { createTerminalClient, type TerminalSession } from "./terminal-client.ts";
import { createTerminalService } from "./terminal-service.ts";

const threadId = "3f2504e0-4f89-41d3-9a0c-0305e82c3301";
const sessionId = "3f2504e0-4f89-41d3-9a0c-0305e82c3302";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/**
 * The async variant also lets promises settle between timers, so a chain of request, answer and
 * next request can run within this second.
 */
const settle = () => vi.advanceTimersByTimeAsync(1_000);

/**
 * Answers given by a test come last in the spread and so replace the defaults for the same
 * operation.
 */
function terminalBridge(answers: ScriptedAnswers = {}) {
  return scriptedBridge({
    "terminal.open": () => ({ sessionId }),
    "terminal.input": () => null,
    "terminal.ack": () => null,
    "terminal.resize": () => null,
    "terminal.close": () => null,
    ...answers,
  });
}

async function openTerminal(answers?: ScriptedAnswers) {
  const bridge = terminalBridge(answers);
  const session = await createTerminalClient(bridge).open({ threadId, cols: 80, rows: 24 });
  const stream = bridge.stream("terminal");
  // Output travels as base64 of UTF-8 bytes, so sizes count bytes and not characters: "é" is 2.
  const print = (text: string) => stream.item({ type: "data", data: Buffer.from(text).toString("base64") });
  const typed = () => bridge.requests("terminal.input").map(({ data }) => data);
  const acknowledged = () => bridge.requests("terminal.ack").map(({ bytes }) => bytes);
  return { bridge, session, stream, print, typed, acknowledged };
}

function exitsOf(session: TerminalSession) {
  const onExit = vi.fn();
  session.onExit(onExit);
  return onExit;
}

test("keys go out together, a long paste at once, in order and never cut inside a character", async () => {
  // Each input request stays unanswered until the test calls this, which then resolves the latest
  // one.
  let arrived = () => {};
  const { session, typed } = await openTerminal({
    "terminal.input": () => new Promise<null>((resolve) => (arrived = () => resolve(null))),
  });
  session.write("l");
  session.write("s");
  expect(typed()).toEqual([]);
  await settle();
  expect(typed()).toEqual(["ls"]);

  // The fox takes two UTF-16 units, at 65,535 and 65,536. A cut after 65,536 units would split it,
  // so the first piece has to stop one unit early.
  const paste = `${"x".repeat(65_535)}🦊${"y".repeat(34_463)}`;
  session.write(paste);
  session.write("!");
  await settle();
  // The paste waits although it is long, because the request with "ls" has not been answered yet.
  expect(typed()).toHaveLength(1);
  // The three answers are for "ls", the first piece and the second piece. Each lets the next
  // request go, the last of them being "!".
  for (let piece = 0; piece < 3; piece += 1) {
    arrived();
    await settle();
  }
  expect(typed().slice(1)).toEqual([paste.slice(0, 65_535), paste.slice(65_535), "!"]);
});

test("a paste into a program that reads slowly arrives whole, and the session lives on", async () => {
  // How many more inputs the program takes before it refuses them.
  let room = 1;
  const taken: string[] = [];
  const { session } = await openTerminal({
    "terminal.input": ({ data }) => {
      if (room === 0) return fail("failed", "The terminal is not keeping up with input. Try again in a moment.");
      room -= 1;
      taken.push(data);
      return null;
    },
  });
  const onExit = exitsOf(session);
  // Each letter fills one piece of 65,536 units exactly, so the pieces taken can be compared with
  // this array.
  const paste = [..."abc"].map((letter) => letter.repeat(65_536));
  session.write(paste.join(""));
  session.write("q");
  await settle();
  expect(taken).toHaveLength(1);
  room = 10;
  await settle();
  // The refused piece was sent again and stands here once, ahead of everything written after it.
  expect(taken).toEqual([...paste, "q"]);
  expect(onExit).not.toHaveBeenCalled();
});

test("output is acknowledged once it was drawn, also what came before the view", async () => {
  const { session, print, acknowledged } = await openTerminal();
  // Nobody listens yet, so both chunks have to be kept for the first listener, and neither may
  // count as drawn.
  print("é");
  print("b");
  await settle();
  expect(acknowledged()).toEqual([]);

  const seen: string[] = [];
  // Holds one resolver for each chunk, so that the test decides when a chunk counts as drawn.
  const drawn: (() => void)[] = [];
  session.onData((chunk) => {
    seen.push(new TextDecoder().decode(chunk));
    return new Promise<void>((resolve) => drawn.push(resolve));
  });
  session.onData(() => {
    throw new Error("A broken view holds nobody back.");
  });
  print("c".repeat(200_000));
  expect(seen).toEqual(["é", "b", "c".repeat(200_000)]);
  await settle();
  expect(acknowledged()).toEqual([]);

  // The first two chunks are 2 and 1 bytes, and are acknowledged together as 3.
  drawn[0]!();
  drawn[1]!();
  await settle();
  expect(acknowledged()).toEqual([3]);
  drawn[2]!();
  // No time passes here: an amount as large as 200,000 bytes is acknowledged without the delay
  // that small ones may have.
  await vi.advanceTimersByTimeAsync(0);
  expect(acknowledged()).toEqual([3, 200_000]);
});

test("after the shell's exit nothing is sent but the close", async () => {
  const { bridge, session, stream, print } = await openTerminal();
  const onExit = exitsOf(session);
  print("bye");
  // Still waiting to be sent when the exit arrives, so it is dropped and no input request appears
  // below.
  session.write("exit\n");
  stream.item({ type: "exit", code: 3 });
  // The end of the stream after an exit must not be reported as a second exit.
  stream.end();
  session.onData(() => {});
  session.write("ls\n");
  session.resize(90, 30);
  await settle();
  expect(onExit.mock.calls).toEqual([[{ code: 3 }]]);
  // A listener that comes after the exit is told of it too, with the same code.
  expect(exitsOf(session)).toHaveBeenCalledWith({ code: 3 });
  await session.close();
  // The second close sends no request, as the single "terminal.close" below shows.
  await session.close();
  expect(bridge.calls.map(({ operation }) => operation)).toEqual(["terminal.open", "terminal.close"]);
});

test("a session ends with its stream, or with an input that failed", async () => {
  const ended = await openTerminal();
  const onEnd = exitsOf(ended.session);
  // Without an exit item the shell's code is unknown, hence null.
  ended.stream.end();
  expect(onEnd).toHaveBeenCalledExactlyOnceWith({ code: null });

  const broken = await openTerminal();
  const onError = exitsOf(broken.session);
  broken.stream.fail("transient", "Gone.");
  expect(onError).toHaveBeenCalledExactlyOnceWith({ code: null, reason: "Gone." });

  const deaf = await openTerminal({ "terminal.input": () => fail("failed", "") });
  const onFailure = exitsOf(deaf.session);
  // More than one piece of 65,536 units. The single request at the end shows that the rest is not
  // sent once the first piece has failed.
  deaf.session.write("x".repeat(70_000));
  await settle();
  expect(onFailure).toHaveBeenCalledExactlyOnceWith({ code: null, reason: "The terminal stopped answering." });
  expect(deaf.typed()).toHaveLength(1);
});

test("a view that fails at the exit keeps no other from hearing of it", async () => {
  const failed = vi.spyOn(console, "error").mockImplementation(() => {});
  const { session, stream } = await openTerminal();
  // Registered first, so its error comes before the other listener's turn.
  session.onExit(() => {
    throw new Error("Broken.");
  });
  const onExit = exitsOf(session);
  stream.item({ type: "exit", code: 0 });
  expect(onExit).toHaveBeenCalledExactlyOnceWith({ code: 0 });
  expect(failed).toHaveBeenCalledOnce();
  failed.mockRestore();
});

test("closing discards what is pending and tells no listener", async () => {
  // The close request is refused, yet closing must neither reject nor leave the stream open.
  const { bridge, session, stream, print } = await openTerminal({ "terminal.close": () => fail("failed", "No.") });
  const onExit = exitsOf(session);
  session.onData(() => {});
  print("text");
  session.write("ls");
  await session.close();
  // Ending the stream after the close would count as an exit if the session still listened.
  stream.end();
  await settle();
  expect(stream.closed).toBe(true);
  expect(onExit).not.toHaveBeenCalled();
  expect(bridge.calls.map(({ operation }) => operation)).toEqual(["terminal.open", "terminal.close"]);
});

test("a session whose output cannot be read is closed", async () => {
  const bridge = terminalBridge();
  // The shell has already been opened when its stream fails, so the client must close it before
  // passing the error on.
  bridge.openStream = () => Promise.reject(new Error("No port."));
  await expect(createTerminalClient(bridge).open({ threadId, cols: 80, rows: 24 })).rejects.toThrow("No port.");
  expect(bridge.requests("terminal.close")).toEqual([{ sessionId }]);
});

test("a view that goes away while its shell opens leaves none behind", async () => {
  const leaving = new AbortController();
  const bridge = terminalBridge({
    "terminal.open": () => {
      // Aborts between the service's two checks of the signal: the first has passed, and the
      // second finds a shell that has to be closed.
      leaving.abort();
      return { sessionId };
    },
  });
  const service = createTerminalService(bridge);
  const open = () => service.open(threadId, { cols: 80, rows: 24, signal: leaving.signal });
  await expect(open()).rejects.toMatchObject({ name: "AbortError" });
  expect(bridge.requests("terminal.close")).toEqual([{ sessionId }]);
  // This time the signal is aborted from the start, so no second request to open goes out.
  await expect(open()).rejects.toMatchObject({ name: "AbortError" });
  expect(bridge.requests("terminal.open")).toHaveLength(1);
});

test("sizes are brought into what a terminal can have", async () => {
  const bridge = terminalBridge();
  // NaN and 0 both fall back to the minimum, 2 columns and 1 row.
  const session = await createTerminalService(bridge).open(threadId, { cols: Number.NaN, rows: 0 });
  // 80.9 is rounded down to 80, and 900 rows are cut to the maximum of 200.
  session.resize(80.9, 900);
  expect(bridge.requests("terminal.open")).toEqual([{ threadId, cols: 2, rows: 1 }]);
  expect(bridge.requests("terminal.resize")).toEqual([{ sessionId, cols: 80, rows: 200 }]);
});
