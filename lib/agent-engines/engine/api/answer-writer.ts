/*
 * Turns the stream of a model's answer into transcript events. A text or reasoning part is
 * announced with its first words, grows by deltas and closes with a final event that holds its
 * whole text and duration. Closed parts stay in the list that the answer's text is read from,
 * until a retraction empties it.
 */
import { randomUUID } from "node:crypto";
import type { TextStreamPart, ToolSet } from "ai";
import type { Turn } from "../driver.ts";

type Part = { type: "text" | "reasoning"; partId: string; text: string; startedAt: number };

/** Tells of a model's words as they come. */
export class AnswerWriter {
  readonly #emit: Turn["emit"];
  readonly #parts: Part[] = [];
  /** By the model's own ids, which come again. */
  readonly #open = new Map<string, Part>();

  constructor(emit: Turn["emit"]) {
    this.#emit = emit;
  }

  /** The answer without the reasoning. */
  get text(): string {
    // In the order in which the parts began, those still open included.
    return this.#parts.flatMap(({ type, text }) => (type === "text" ? text : [])).join("\n\n");
  }

  take(part: TextStreamPart<ToolSet>): void {
    if (part.type === "text-delta") this.#add("text", part);
    else if (part.type === "reasoning-delta") this.#add("reasoning", part);
    else if (part.type === "text-end" || part.type === "reasoning-end") this.#end(part.id);
  }

  /** Ends what a stopped answer left open. */
  end(): void {
    // Each end deletes its key during the loop, which a Map's iterator allows.
    for (const id of this.#open.keys()) this.#end(id);
  }

  /** Takes everything back, since the model begins again. */
  retract(reason: string): void {
    if (this.#parts.length === 0) return;
    const partIds = this.#parts.map(({ partId }) => partId);
    this.#emit({ kind: "transcript.retract", data: { partIds, toolIds: [], reason } });
    // Ids from before are unknown from here on: a late end does nothing, a late delta begins a new
    // part.
    this.#parts.length = 0;
    this.#open.clear();
  }

  #add(type: Part["type"], { id, text }: { id: string; text: string }): void {
    // The map and the list share one object, so text added here also shows in the answer. An empty
    // first delta begins no part.
    const open = this.#open.get(id);
    if (open) {
      open.text += text;
      this.#emit({ kind: "message.part.delta", data: { partId: open.partId, delta: text } });
    } else if (text) {
      const part = { type, partId: randomUUID(), text, startedAt: performance.now() };
      this.#parts.push(part);
      this.#open.set(id, part);
      this.#emit({ kind: "message.part", data: { type, partId: part.partId, text } });
    }
  }

  #end(id: string): void {
    const part = this.#open.get(id);
    if (!part) return;
    // Frees the id, so that its next delta begins a part with a new partId.
    this.#open.delete(id);
    const { type, partId, text, startedAt } = part;
    const durationMs = Math.round(performance.now() - startedAt);
    this.#emit({ kind: "message.part", data: { type, partId, text, final: true, durationMs } });
  }
}
