import type { TarnEvent } from "#shared/events/tarn-event.ts";

/** Collects what a stage's model says. */
export class StageText {
  readonly #parts = new Map<string, string>();

  add({ kind, data }: TarnEvent): void {
    if (kind === "message.part" && data.type === "text")
      this.#parts.set(data.partId ?? `synthetic-${this.#parts.size}`, data.text);
    if (kind !== "message.part.delta") return;
    const text = this.#parts.get(data.partId);
    if (text !== undefined) this.#parts.set(data.partId, text + data.delta);
  }

  /** The answer, as far as it has come. */
  toString(): string {
    return [...this.#parts.values()].join("\n");
  }
}
