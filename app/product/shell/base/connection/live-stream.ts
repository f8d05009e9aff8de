/*
 * Turns the callbacks of a live stream into an async generator and gives its failures one error
 * class. The handlers queue items and wake the loop, which yields what is queued before it looks
 * at a failure or an end. An abort comes before all of these: it ends the sequence without an
 * error and drops the items still waiting. However the generator finishes once it has begun to
 * open, it removes its abort listener and closes the reader if it got one.
 */
import type { StreamFailure, StreamHandlers, StreamReader } from "#ipc/stream-client.ts";
import { type StreamFailureKind, type StreamItem, type StreamSpec, streamFailureKindSchema } from "#ipc/streams.ts";
import type { WindowBridge } from "#ipc/window-bridge.ts";
import { WakeUp } from "#shared/wake-up.ts";

/** How every live stream of the window fails. Callers look at the kind alone. */
export class ConversationStreamError extends Error {
  override name = "ConversationStreamError";
  readonly kind: StreamFailureKind;

  constructor(kind: StreamFailureKind, message: string, options?: ErrorOptions) {
    super(message, options);
    this.kind = kind;
  }
}

/**
 * Also accepts an error made by another copy of the class, which instanceof misses. The kind is
 * checked against the schema, so callers can branch on it after this guard.
 */
export function isConversationStreamError(value: unknown): value is ConversationStreamError {
  if (value instanceof ConversationStreamError) return true;
  return (
    value instanceof Error &&
    value.name === "ConversationStreamError" &&
    streamFailureKindSchema.safeParse((value as { kind?: unknown }).kind).success
  );
}

type Handlers<Item> = { onItem(item: Item): void; onEnd(): void; onError(failure: StreamFailure): void };

/** Turns a stream with callbacks into a sequence that ends quietly when its signal aborts. */
export async function* streamToIterator<Item>(
  open: (handlers: Handlers<Item>) => Promise<StreamReader>,
  signal: AbortSignal,
  toError: (failure: StreamFailure, cause?: unknown) => Error,
): AsyncGenerator<Item, void, undefined> {
  // A signal that has already aborted fires no further event, so a listener added now would never
  // run.
  if (signal.aborted) return;
  let queue: Item[] = [];
  let ended = false;
  let failure: StreamFailure | undefined;
  const news = new WakeUp();
  // Serves both the end of the stream and an abort; the loop tells them apart by asking the
  // signal.
  const stop = () => {
    ended = true;
    news.wake();
  };
  signal.addEventListener("abort", stop, { once: true });
  let reader: StreamReader | undefined;
  try {
    try {
      reader = await open({
        onItem(item) {
          queue.push(item);
          news.wake();
        },
        onEnd: stop,
        onError(reason) {
          failure = reason;
          news.wake();
        },
      });
    } catch (error) {
      // A rejection after an abort counts as part of the abort and is not reported.
      if (signal.aborted) return;
      const message = error instanceof Error ? error.message : "The live connection failed.";
      throw toError({ kind: "transient", message }, error);
    }
    // With items 1 and 2 queued and a failure noted, one round yields both, and the next finds the
    // queue empty and throws.
    while (!signal.aborted) {
      if (queue.length > 0) {
        // Items that arrive while the consumer works on a yielded one go to the new array and
        // follow in a later round.
        const batch = queue;
        queue = [];
        for (const item of batch) {
          if (signal.aborted) return;
          yield item;
        }
      } else if (failure) throw toError(failure);
      else if (ended) return;
      else await news.next;
    }
  } finally {
    signal.removeEventListener("abort", stop);
    reader?.close();
  }
}

/** The items of one live stream, in their order. */
export function openLiveStream<Spec extends StreamSpec>(
  bridge: Pick<WindowBridge, "openStream">,
  spec: Spec,
  signal: AbortSignal,
): AsyncGenerator<StreamItem<Spec["kind"]>, void, undefined> {
  return streamToIterator<StreamItem<Spec["kind"]>>(
    (handlers) => bridge.openStream(spec, handlers as StreamHandlers<Spec["kind"]>),
    signal,
    (failure, cause) => new ConversationStreamError(failure.kind, failure.message, { cause: cause ?? failure }),
  );
}
