import { randomUUID } from "node:crypto";
import { MAX_FAILURE_MESSAGE, UnavailableOperation } from "#ipc/envelope.ts";
import type { StreamMessage, StreamSpec } from "#ipc/streams.ts";
import type { Port } from "#platform/types.ts";

export type StreamRouterOptions = {
  /** Has the controller serve a stream on a port. */
  openStream(streamId: string, spec: StreamSpec, port: Port): Promise<void>;
  createChannel(): [Port, Port];
  /** Gives the page its end of a stream. */
  announce(streamId: string, port: Port): void;
  newId?(): string;
};

/** The live streams of one window: each a channel between the controller and the page, which main can cut. */
export class StreamRouter {
  readonly #options: StreamRouterOptions;
  /** Main's ends, by stream id. */
  readonly #open = new Map<string, Port>();
  #closed = false;

  constructor(options: StreamRouterOptions) {
    this.#options = options;
  }

  /** Opens a stream to the page. One that could not be opened reaches it too, and its only message says why. */
  async openStream(spec: StreamSpec): Promise<{ streamId: string }> {
    if (this.#closed) throw new Error("The window is closing.");
    const streamId = this.#options.newId?.() ?? randomUUID();
    const [ours, theirs] = this.#options.createChannel();
    this.#open.set(streamId, ours);
    ours.onClose(() => this.#open.delete(streamId));
    try {
      await this.#options.openStream(streamId, spec, ours);
    } catch (error) {
      this.release(streamId, failureOf(error));
    }
    this.#options.announce(streamId, theirs);
    return { streamId };
  }

  release(streamId: string, lastMessage?: StreamMessage): void {
    const port = this.#open.get(streamId);
    this.#open.delete(streamId);
    try {
      if (lastMessage) port?.post(lastMessage);
      port?.close();
    } catch {
      // It closed from its other end, which is what is wanted of it.
    }
  }

  /** Ends every stream. After a final close the window gets no new ones. */
  closeAll({ final = false } = {}): void {
    if (final) this.#closed = true;
    for (const streamId of [...this.#open.keys()]) this.release(streamId);
  }
}

function failureOf(error: unknown): StreamMessage {
  const message = (error instanceof Error && error.message) || "The live connection failed.";
  return {
    type: "error",
    kind: error instanceof UnavailableOperation ? "invalid" : "transient",
    message: message.slice(0, MAX_FAILURE_MESSAGE),
  };
}
