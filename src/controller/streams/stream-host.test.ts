/*
 * Runs small producers through serveStream over a channel from createChannel and checks what
 * arrives at the reader's end and when the port closes. The serve helper records the reader's
 * messages, lets a test act on each one, and returns once the stream is over. The last test uses a
 * hand-made port instead, since it needs a post that throws.
 */
import { once } from "node:events";
import { expect, test, vi } from "vitest";
import type { ActivityTick, StreamMessage } from "#ipc/streams.ts";
import type { Port } from "#platform/types.ts";
import { createChannel } from "../../platform/loopback/ports.ts";
import type { StreamProducer } from "./stream-host.ts";
import { ProducerError, serveStream } from "./stream-host.ts";

const directory = { kind: "directory" } as const;
const tick: ActivityTick = { at: 1, kind: "change" };

/** Serves a stream until it is over, and gives what its reader got. */
async function serve(producer: StreamProducer<typeof directory>, onMessage = (_port: Port) => {}) {
  const [port, readerPort] = createChannel();
  port.start();
  const messages: StreamMessage[] = [];
  readerPort.onMessage((message) => {
    messages.push(message as StreamMessage);
    onMessage(readerPort);
  });
  const closed = vi.fn();
  readerPort.onClose(closed);
  readerPort.start();
  await serveStream(port, directory, producer);
  // serveStream is done as soon as it has closed its own end. This turn of the event loop lets
  // messages and the close notice still under way reach the reader.
  await new Promise(setImmediate);
  return { messages, closed };
}

/**
 * Throws from within an expression. As it returns never, it fits wherever a tick list or a void
 * result is wanted.
 */
function fail(error: unknown): never {
  throw error;
}

const tooLong = "x".repeat(5_000);

// Each row gives what the producer does after one good tick, and the message that must then come
// last. In the second row a valid tick follows the unknown one and must not arrive, for the first
// invalid item ends the stream.
test.each<[string, () => ActivityTick[], object]>([
  ["ends", () => [], { type: "end" }],
  [
    "makes what its kind does not know",
    () => [{ ...tick, kind: "unknown" as "change" }, tick],
    { type: "error", kind: "invalid", message: "The local controller produced an invalid stream item." },
  ],
  [
    "refuses",
    () => fail(new ProducerError("not-found", "Thread not found.")),
    { type: "error", kind: "not-found", message: "Thread not found." },
  ],
  [
    "fails at length",
    () => fail(new Error(tooLong)),
    { type: "error", kind: "transient", message: tooLong.slice(0, 4_096) },
  ],
  [
    "fails without a word",
    () => fail(null),
    { type: "error", kind: "transient", message: "The live connection failed." },
  ],
])("a producer that %s gives its stream one last message", async (_what, rest, last) => {
  const { messages, closed } = await serve(async function* () {
    yield tick;
    // Called only after the first tick was taken, so a throw in here surfaces while the stream is
    // being relayed.
    yield* rest();
  });
  expect(messages).toEqual([{ type: "item", payload: tick }, last]);
  expect(closed).toHaveBeenCalledOnce();
});

test("a reader who goes stops the producer, which may be waiting", async () => {
  const stopped = Promise.withResolvers<void>();
  const { messages } = await serve(
    async function* (_spec, signal) {
      yield tick;
      // Only the abort set off by the reader's close gets the producer past this. The tick after
      // it is made but no longer sent, hence one message in all.
      await once(signal, "abort");
      stopped.resolve();
      yield tick;
    },
    (port) => port.close(),
  );
  await stopped.promise;
  expect(messages).toHaveLength(1);
});

test("a port that takes no message ends the stream", async () => {
  const close = vi.fn();
  const port: Port = { post: () => fail(new Error("Closed.")), start() {}, close, onMessage() {}, onClose() {} };
  await serveStream(port, directory, async function* () {
    // Endless, and this port never reports a close, so only the failed post can end the loop.
    for (;;) yield tick;
  });
  expect(close).toHaveBeenCalledOnce();
});
