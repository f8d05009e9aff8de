import { once } from "node:events";
import { MAX_FAILURE_MESSAGE } from "#ipc/envelope.ts";
import type { StreamFailureKind, StreamItem, StreamMessage, StreamSpec } from "#ipc/streams.ts";
import { streamItemSchemas } from "#ipc/streams.ts";
import type { Port } from "#platform/types.ts";
import { cutText } from "#shared/cut-text.ts";

/** Makes what a stream carries. It stops when the signal fires. */
export type StreamProducer<Spec extends StreamSpec = StreamSpec> = (
  spec: Spec,
  signal: AbortSignal,
) => AsyncIterable<StreamItem<Spec["kind"]>>;

/** Ends a stream with a failure of the given kind. */
export class ProducerError extends Error {
  readonly kind: StreamFailureKind;

  constructor(kind: StreamFailureKind, message: string) {
    super(message);
    this.kind = kind;
  }
}

/** Sends what the producer makes, until it ends, it fails or the reader goes. Then the port is closed. Never fails. */
export async function serveStream<Spec extends StreamSpec>(
  port: Port,
  spec: Spec,
  producer: StreamProducer<Spec>,
): Promise<void> {
  const stream = new AbortController();
  const { signal } = stream;
  const over = once(signal, "abort");
  port.onClose(() => stream.abort());

  const send = (message: StreamMessage) => {
    if (signal.aborted) return;
    try {
      port.post(message);
    } catch {
      stream.abort(); // The reader is gone.
    }
  };
  const finish = (last: StreamMessage) => {
    send(last);
    stream.abort();
  };
  const relay = async () => {
    try {
      for await (const produced of producer(spec, signal)) {
        const item = streamItemSchemas[spec.kind].safeParse(produced);
        if (!item.success) return finish(INVALID_ITEM);
        send({ type: "item", payload: item.data });
        if (signal.aborted) return;
      }
      finish({ type: "end" });
    } catch (error) {
      finish(failureMessage(error));
    }
  };

  void relay();
  await over;
  port.close();
}

const INVALID_ITEM: StreamMessage = {
  type: "error",
  kind: "invalid",
  message: "The local controller produced an invalid stream item.",
};

function failureMessage(error: unknown): StreamMessage {
  const message = (error instanceof Error && error.message) || "The live connection failed.";
  return {
    type: "error",
    kind: error instanceof ProducerError ? error.kind : "transient",
    message: cutText(message, MAX_FAILURE_MESSAGE),
  };
}
