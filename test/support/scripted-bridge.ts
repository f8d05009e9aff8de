/*
 * Puts scripted answers behind the real window bridge. A call goes through the bridge to `invoke`,
 * which records it, runs the test's answer and wraps the result or failure in a reply. Opening a
 * stream takes another path: it creates a `ScriptedStream`, hands its port to the bridge and keeps
 * the sending end, through which the test pushes items, an end or an error.
 */
import { CHANNEL_PREFIX, type Failure } from "#ipc/envelope.ts";
import type { CheckedRequest, OperationName, OperationReply } from "#ipc/operations.ts";
import type { StreamPort } from "#ipc/stream-client.ts";
import type { StreamFailureKind, StreamKind, StreamMessage, StreamSpec } from "#ipc/streams.ts";
import type { WindowBridge } from "#ipc/window-bridge.ts";
import { createBridge } from "../../src/window-bridge/bridge.ts";

type Answer<Name extends OperationName> = (
  request: CheckedRequest<Name>,
) => OperationReply<Name> | Promise<OperationReply<Name>>;
export type ScriptedAnswers = { [Name in OperationName]?: Answer<Name> };

/**
 * Carries a failure from an answer up to `invoke`, where its class sets it apart from ordinary
 * exceptions.
 */
class ScriptedFailure extends Error {
  readonly failure: Failure;

  constructor(failure: Failure) {
    super(failure.message);
    this.failure = failure;
  }
}

/** Lets an operation fail as main tells it, from within its answer. */
export function fail(code: Failure["code"], message: string, acceptance?: Failure["acceptance"]): never {
  // The `acceptance` key is left out when not given, rather than being present as undefined.
  throw new ScriptedFailure({ code, message, ...(acceptance && { acceptance }) });
}

/** The sending end of a stream that the window opened. */
export class ScriptedStream {
  readonly spec: StreamSpec;
  closed = false;
  /**
   * Does nothing until the port gets a listener. A message sent before that is dropped, not
   * queued.
   */
  #deliver: (message: StreamMessage) => void = () => {};

  constructor(spec: StreamSpec) {
    this.spec = spec;
  }

  port(): StreamPort {
    return {
      start: () => {},
      // Only notes that the window closed its end, for the test to read. Messages sent afterwards
      // are still delivered to the listener.
      close: () => {
        this.closed = true;
      },
      onMessage: (listener) => {
        this.#deliver = listener;
      },
      onClose: () => {},
    };
  }

  item(payload: unknown): void {
    this.#deliver({ type: "item", payload });
  }

  end(): void {
    this.#deliver({ type: "end" });
  }

  fail(kind: StreamFailureKind, message = "The stream failed."): void {
    this.#deliver({ type: "error", kind, message });
  }
}

export type ScriptedBridge = WindowBridge & {
  /** What each operation answers; it may change while a test runs. */
  answers: ScriptedAnswers;
  /** Every call, in its order. */
  calls: { operation: OperationName; request: unknown }[];
  /** The requests that one operation got. */
  requests<Name extends OperationName>(operation: Name): CheckedRequest<Name>[];
  streams: ScriptedStream[];
  /** The stream of a kind that was opened last. */
  stream(kind: StreamKind): ScriptedStream;
};

/** The window's own bridge, with a script in place of main: requests, replies and stream items are checked as always. */
export function scriptedBridge(answers: ScriptedAnswers = {}): ScriptedBridge {
  const calls: ScriptedBridge["calls"] = [];
  const streams: ScriptedStream[] = [];
  // Set when the bridge registers its port listener, which has to happen before the first stream
  // opens.
  let announce: (announcement: unknown, port: StreamPort) => void;

  async function answer(channel: string, request: unknown) {
    const operation = channel.slice(CHANNEL_PREFIX.length) as OperationName;
    // Stream openings return before the recording below, so they show up in `streams` and not in
    // `calls`.
    if (operation === "streams.open") return openStream(request as StreamSpec);
    calls.push({ operation, request });
    // Looked up at each call, so an answer that a test replaces takes effect from the next call.
    const answer = scripted.answers[operation] as ((request: unknown) => unknown) | undefined;
    if (!answer) fail("unavailable", `The test gives no answer to ${operation}.`);
    // The answer works on a copy; changing its request leaves the recorded one in `calls` as it
    // was.
    return answer(structuredClone(request));
  }

  function openStream(spec: StreamSpec) {
    const stream = new ScriptedStream(spec);
    streams.push(stream);
    const announcement = { streamId: crypto.randomUUID() };
    // The port is handed over before the reply with the same stream id goes back.
    announce(announcement, stream.port());
    return announcement;
  }

  const bridge = createBridge({
    onStreamPort(listener) {
      announce = listener;
    },
    async invoke(channel, request) {
      try {
        return { ok: true, value: await answer(channel, request) };
      } catch (error) {
        // Only failures made by `fail` become a reply. Anything else, such as a bug in an answer,
        // rejects the call.
        if (error instanceof ScriptedFailure) return { ok: false, error: error.failure };
        throw error;
      }
    },
  });
  const scripted: ScriptedBridge = {
    ...bridge,
    answers,
    calls,
    requests: (operation) =>
      calls.filter((call) => call.operation === operation).map(({ request }) => request as never),
    streams,
    stream(kind) {
      // Searches from the end, so after a reopening the test gets the newer stream.
      const stream = streams.findLast(({ spec }) => spec.kind === kind);
      if (!stream) throw new Error(`No stream of the kind ${kind} was opened.`);
      return stream;
    },
  };
  return scripted;
}
