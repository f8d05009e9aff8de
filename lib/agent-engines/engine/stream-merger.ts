import type { TarnEvent } from "#shared/events/tarn-event.ts";

/** Text still flows for the eye when it comes so often, and each piece is stored for good. */
const TOGETHER_MS = 100;

/** Joins pieces of a text or of a command's output that come in quick succession. */
export class StreamMerger {
  readonly #write: (event: TarnEvent) => void;
  #held: TarnEvent | null = null;
  #timer: NodeJS.Timeout | null = null;

  constructor(write: (event: TarnEvent) => void) {
    this.#write = write;
  }

  /** Writes the event in its order, a piece perhaps a moment later. */
  take(event: TarnEvent): void {
    const joined = this.#held && joinPieces(this.#held, event);
    if (joined) {
      this.#held = joined;
      return;
    }
    this.flush();
    const isPiece = event.kind === "message.part.delta" || event.kind === "tool.output";
    if (isPiece && this.#timer) {
      this.#held = event;
      return;
    }
    this.#write(event);
    // The first piece of a text, and the first after a while, does not wait.
    if (isPiece) this.#holdNext();
    else this.#holdNoMore();
  }

  #holdNext(): void {
    this.#timer = setTimeout(() => {
      this.#timer = null;
      if (!this.#held) return;
      this.flush();
      this.#holdNext();
    }, TOGETHER_MS);
  }

  #holdNoMore(): void {
    if (this.#timer) clearTimeout(this.#timer);
    this.#timer = null;
  }

  flush(): void {
    const event = this.#held;
    this.#held = null;
    if (event) this.#write(event);
  }
}

function joinPieces(first: TarnEvent, second: TarnEvent): TarnEvent | null {
  if (first.kind === "message.part.delta" && second.kind === first.kind && second.data.partId === first.data.partId)
    return { kind: first.kind, data: { ...first.data, delta: first.data.delta + second.data.delta } };
  if (
    first.kind === "tool.output" &&
    second.kind === first.kind &&
    second.data.id === first.data.id &&
    second.data.stream === first.data.stream
  )
    return { kind: first.kind, data: { ...first.data, chunk: first.data.chunk + second.data.chunk } };
  return null;
}
