import type { MessagePart } from "#shared/events/messages.ts";
import type { TarnEvent } from "#shared/events/tarn-event.ts";

/** Few people watch a worker speak, and all that it says is stored. */
const TOGETHER_MS = 300;

type Part = { kind: MessagePart["type"]; told: number; text: string };

/** Tells what a worker says, in pieces that each continue the one before. */
export class WorkerOutput implements Disposable {
  readonly #workerId: string;
  readonly #emit: (event: TarnEvent) => void;
  readonly #parts = new Map<string, Part>();
  #timer: NodeJS.Timeout | null = null;

  constructor(workerId: string, emit: (event: TarnEvent) => void) {
    this.#workerId = workerId;
    this.#emit = emit;
  }

  /** A part as it stands. */
  take({ partId = `part-${this.#parts.size}`, type, text }: MessagePart): void {
    const part = this.#parts.get(partId) ?? { kind: type, told: 0, text: "" };
    // What was told stays. A part that came out differently in the end is in the worker's report.
    if (text.length > part.text.length) part.text = text;
    this.#parts.set(partId, part);
    this.#tellSoon();
  }

  add(partId: string, delta: string): void {
    const part = this.#parts.get(partId);
    if (part) part.text += delta;
    this.#tellSoon();
  }

  /** Tells everything now, so that what comes next stands after it. */
  flush(): void {
    if (this.#timer) clearTimeout(this.#timer);
    this.#timer = null;
    for (const [partId, part] of this.#parts) {
      const text = part.text.slice(part.told);
      if (!text) continue;
      part.told = part.text.length;
      const data = { workerId: this.#workerId, partId, kind: part.kind, text, at: Date.now() };
      this.#emit({ kind: "worker.output", data });
    }
  }

  [Symbol.dispose](): void {
    this.flush();
  }

  #tellSoon(): void {
    this.#timer ??= setTimeout(() => this.flush(), TOGETHER_MS);
  }
}
