import type { StreamMessage, StreamSpec, TerminalItem } from "#ipc/streams.ts";
import type { Port } from "#platform/types.ts";
import type { StreamProducer } from "./stream-host.ts";
import { serveStream } from "./stream-host.ts";
import type { StreamSources } from "./stream-producer.ts";
import { createStreamProducer } from "./stream-producer.ts";

const CLOSING: StreamMessage = { type: "error", kind: "transient", message: "The local controller is closing." };

type StreamPortsOptions = StreamSources & {
  /** The output of a terminal's shell. */
  terminal(sessionId: string, signal: AbortSignal): AsyncIterable<TerminalItem>;
};

/** The streams that windows read, each on a port of its own. */
export class StreamPorts {
  readonly #open = new Set<Port>();
  readonly #produce: StreamProducer;

  constructor({ terminal, ...sources }: StreamPortsOptions) {
    const produce = createStreamProducer(sources);
    this.#produce = (spec, signal) =>
      spec.kind === "terminal" ? terminal(spec.sessionId, signal) : produce(spec, signal);
  }

  /** Serves the stream until the port closes or nothing more can come. What fails in it is told on the port. */
  async serve(port: Port, spec: StreamSpec): Promise<void> {
    this.#open.add(port);
    await serveStream(port, spec, this.#produce);
    this.#open.delete(port);
  }

  /** Tells the reader to come back later. */
  refuse(port: Port): void {
    try {
      port.post(CLOSING);
    } catch {} // The window is gone.
    port.close();
  }

  close(): void {
    for (const port of this.#open) {
      try {
        port.close();
      } catch {} // Its window is gone.
    }
    this.#open.clear();
  }
}
