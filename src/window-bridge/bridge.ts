/*
 * Stands between the page and main: a request is checked before it is sent, and an answer before
 * the page sees it. `invoke` answers with a failure where `openStream` rejects. A stream needs two
 * things that travel apart, the reply with its id and the port announced under that id.
 * `StreamPorts` holds whichever comes first, which is why the bridge listens for ports from its
 * creation on.
 */
import { channelOf, replyEnvelope } from "#ipc/envelope.ts";
import { isOperationName, operations } from "#ipc/operations.ts";
import { readStreamPort, type StreamHandlers, type StreamPort } from "#ipc/stream-client.ts";
import { type StreamSpec, streamAnnouncementSchema, streamSpecSchema } from "#ipc/streams.ts";
import type { WindowBridge } from "#ipc/window-bridge.ts";
import { inTime } from "#shared/waiting.ts";

const MAX_EARLY_PORTS = 64;
const MAX_RAISED_MESSAGE = 500;

export type BridgeDeps = {
  /** Sends one request to main and gives its one answer; rejects when main's handler raises. */
  invoke(channel: string, request: unknown): Promise<unknown>;
  onStreamPort(listener: (announcement: unknown, port: StreamPort | undefined) => void): void;
  portTimeoutMs?: number;
};

/** Checks what leaves the page and what reaches it, against the one table of operations. */
export function createBridge({ invoke: send, onStreamPort, portTimeoutMs = 10_000 }: BridgeDeps): WindowBridge {
  const ports = new StreamPorts(portTimeoutMs);
  onStreamPort((announcement, port) => ports.arrived(announcement, port));

  const invoke = (async (operation: unknown, request?: unknown) => {
    if (!isOperationName(operation)) return failure("rejected", "Unknown operation.");
    // Safe to index only after the name check: "toString" would otherwise find an inherited
    // function.
    const entry = operations[operation];
    const checked = entry.request.safeParse(request ?? {});
    if (!checked.success) return failure("rejected", "The request is not valid.");
    let answer: unknown;
    try {
      // Main gets the schema's output, with its defaults and trimming, not the page's own object.
      answer = await send(channelOf(operation), checked.data);
    } catch (error) {
      return failure(
        "failed",
        error instanceof Error ? error.message.slice(0, MAX_RAISED_MESSAGE) : "The request failed.",
      );
    }
    const envelope = replyEnvelope(entry.reply).safeParse(answer);
    return envelope.success ? envelope.data : failure("failed", "Tarnwick sent an unexpected reply.");
  }) as WindowBridge["invoke"];

  return {
    invoke,
    async openStream<Spec extends StreamSpec>(spec: Spec, handlers: StreamHandlers<Spec["kind"]>) {
      // Parsed before the first await, and used from here on, so that later changes to the page's
      // object have no effect.
      const checked = streamSpecSchema.parse(spec) as Spec;
      const opened = await invoke("streams.open", checked);
      if (!opened.ok) throw new Error(opened.error.message);
      return readStreamPort(await ports.take(opened.value.streamId), checked.kind, handlers);
    },
  };
}

function failure(code: "rejected" | "failed", message: string) {
  return { ok: false as const, error: { code, message } };
}

/** Brings each stream's port and its reader together, whichever comes first. */
class StreamPorts {
  /**
   * Ports without a reader yet. A Map keeps the order of insertion, so its first entry is the
   * oldest.
   */
  readonly #early = new Map<string, StreamPort>();
  readonly #waiting = new Map<string, (port: StreamPort) => void>();
  readonly #timeoutMs: number;

  constructor(timeoutMs: number) {
    this.#timeoutMs = timeoutMs;
  }

  arrived(announcement: unknown, port: StreamPort | undefined): void {
    const checked = streamAnnouncementSchema.safeParse(announcement);
    if (!checked.success || !port) return close(port);
    const { streamId } = checked.data;
    const waiting = this.#waiting.get(streamId);
    // A waiting reader gets the port directly, so it takes no place among the early ones.
    if (waiting) return waiting(port);
    this.#early.set(streamId, port);
    if (this.#early.size <= MAX_EARLY_PORTS) return;
    const [oldest, forgotten] = this.#early.entries().next().value!;
    this.#early.delete(oldest);
    close(forgotten);
  }

  async take(streamId: string): Promise<StreamPort> {
    const early = this.#early.get(streamId);
    if (early) {
      this.#early.delete(streamId);
      return early;
    }
    const { promise, resolve } = Promise.withResolvers<StreamPort>();
    this.#waiting.set(streamId, resolve);
    try {
      return await inTime(promise, this.#timeoutMs, () => {
        throw new Error("The live connection did not arrive.");
      });
    } finally {
      // Runs after a timeout too, so that a later port is not handed to a reader that gave up.
      this.#waiting.delete(streamId);
    }
  }
}

/**
 * Takes a missing port and swallows what closing throws, so a bad announcement can't raise in the
 * listener.
 */
function close(port: StreamPort | undefined): void {
  try {
    port?.close();
  } catch {}
}
