import type { StreamFailureKind, StreamItem, StreamSpec } from "./streams.ts";
import { streamItemSchemas, streamMessageSchema } from "./streams.ts";

/** The reading end of a message channel, whatever carries it. */
export type StreamPort = {
  start(): void;
  close(): void;
  onMessage(listener: (data: unknown) => void): void;
  onClose(listener: () => void): void;
};

export type StreamFailure = { kind: StreamFailureKind; message: string };

export type StreamHandlers<Kind extends StreamSpec["kind"] = StreamSpec["kind"]> = {
  onItem(item: StreamItem<Kind>): void;
  onEnd(): void;
  onError(failure: StreamFailure): void;
};

export type StreamReader = { close(): void };

/** Reads one stream: every item is checked before it is delivered, and the end is told once. */
export function readStreamPort<Kind extends StreamSpec["kind"]>(
  port: StreamPort,
  kind: Kind,
  handlers: StreamHandlers<Kind>,
): StreamReader {
  const itemSchema = streamItemSchemas[kind];
  let finished = false;

  const finish = (tell: () => void) => {
    if (finished) return;
    finished = true;
    quietly(() => port.close());
    quietly(tell);
  };
  const fail = (failure: StreamFailure) => finish(() => handlers.onError(failure));

  port.onMessage((data) => {
    if (finished) return;
    const message = streamMessageSchema.safeParse(data);
    if (!message.success) return fail({ kind: "invalid", message: "Tarnwick sent an unexpected message." });
    if (message.data.type === "end") return finish(() => handlers.onEnd());
    if (message.data.type === "error") return fail({ kind: message.data.kind, message: message.data.message });
    const item = itemSchema.safeParse(message.data.payload);
    if (!item.success) return fail({ kind: "invalid", message: "Tarnwick sent an unexpected item." });
    quietly(() => handlers.onItem(item.data as StreamItem<Kind>));
  });
  port.onClose(() => fail({ kind: "transient", message: "The live connection closed." }));
  port.start();

  return { close: () => finish(() => {}) };
}

/** A reader's own fault, or a port that is already gone, must not disturb the stream. */
function quietly(action: () => void): void {
  try {
    action();
  } catch {}
}
