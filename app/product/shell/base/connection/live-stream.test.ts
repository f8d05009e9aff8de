/*
 * Tests in which order streamToIterator gives items, ends, failures and aborts. The read helper
 * sends its items and the closing signal while the stream is still opening, so they are queued
 * before the loop takes the first one. It also checks on each run that the reader was closed
 * exactly once.
 */
import { expect, test, vi } from "vitest";
import { ConversationStreamError, isConversationStreamError, streamToIterator } from "./live-stream.ts";

const toError = (failure: { kind: never; message: string }, cause?: unknown) =>
  new ConversationStreamError(failure.kind, failure.message, { cause });

type Handlers = {
  onItem(item: number): void;
  onEnd(): void;
  onError(failure: { kind: "transient"; message: string }): void;
};

/** Reads a stream that sends these items and then what comes last. */
async function read(items: number[], last: (to: Handlers) => void, { abortAfter = Infinity } = {}) {
  const abort = new AbortController();
  const close = vi.fn();
  const seen: number[] = [];
  let failure: unknown = null;
  try {
    const open = async (handlers: Handlers) => {
      for (const item of items) handlers.onItem(item);
      last(handlers);
      return { close };
    };
    for await (const item of streamToIterator<number>(open as never, abort.signal, toError as never)) {
      seen.push(item);
      // Aborts while the consumer still holds an item, when the rest of the batch has already left
      // the queue and must not be yielded any more.
      if (seen.length === abortAfter) abort.abort();
    }
  } catch (error) {
    failure = error;
  }
  expect(close).toHaveBeenCalledTimes(1);
  return { items: seen, failure: failure instanceof Error ? failure.message : failure };
}

test("an end comes after every item", async () => {
  expect(await read([1, 2, 3], (to) => to.onEnd())).toEqual({ items: [1, 2, 3], failure: null });
});

test("a failure comes after every item", async () => {
  const failed = read([1, 2], (to) => to.onError({ kind: "transient", message: "Gone." }));
  expect(await failed).toEqual({ items: [1, 2], failure: "Gone." });
});

test("an abort drops what is queued, without an error", async () => {
  // Nothing else ends this stream: without the abort, the loop would wait for news after item 3.
  expect(await read([1, 2, 3], () => {}, { abortAfter: 1 })).toEqual({ items: [1], failure: null });
});

test("an open that raises something odd still fails with a sentence", async () => {
  // A rejection that is no Error has no message to pass on, so the fixed sentence takes its place.
  const items = streamToIterator(() => Promise.reject("odd"), new AbortController().signal, toError as never);
  await expect(items.next()).rejects.toMatchObject({ kind: "transient", message: "The live connection failed." });
});

test("an aborted signal opens nothing", async () => {
  const open = vi.fn();
  // toEqual ignores undefined members, so the value of the finished result need not be named.
  expect(await streamToIterator(open, AbortSignal.abort(), toError as never).next()).toEqual({ done: true });
  expect(open).not.toHaveBeenCalled();
});

test("errors of another copy of the class are known by name and kind", () => {
  // These are plain errors that fail the instanceof check, so the name and the kind decide. The
  // name fits in both cases, and only not-found is a known kind.
  const named = (kind: string) => Object.assign(new Error("x"), { name: "ConversationStreamError", kind });
  expect(isConversationStreamError(named("not-found"))).toBe(true);
  expect(isConversationStreamError(named("network"))).toBe(false);
});
