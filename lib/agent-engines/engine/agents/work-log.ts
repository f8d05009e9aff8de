import { cutText } from "#shared/cut-text.ts";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import type { ToolCall } from "#shared/events/tools.ts";

type WorkLogOptions = {
  /** Also what the agent said. */
  withWords: boolean;
  /** In characters, of a single result and of everything, whose beginning goes first. */
  longestResult: number;
  longest: number;
};

/** What an agent did and what its tools gave it, as another one reads it. */
export class WorkLog {
  readonly #options: WorkLogOptions;
  readonly #calls = new Map<string, ToolCall>();
  readonly #entries: string[] = [];
  #length = 0;

  constructor(options: WorkLogOptions) {
    this.#options = options;
  }

  get isEmpty(): boolean {
    return this.#entries.length === 0;
  }

  /** Takes in an event. What a sub-agent did is left out. */
  take({ kind, data }: TarnEvent): void {
    const { withWords, longestResult } = this.#options;
    if (kind === "message.part" && withWords && data.type === "text" && data.final && data.text.trim())
      this.#add(data.text);
    if (kind === "tool.call") this.#calls.set(data.id, data);
    if (kind !== "tool.result" || data.parentCallId) return;
    const { name = "Tool", originalName = name, args = {} } = this.#calls.get(data.id) ?? {};
    this.#calls.delete(data.id);
    const given = data.ok ? data.result : `failed: ${data.error}`;
    const text = typeof given === "string" ? given : JSON.stringify(given, null, 1);
    const call = cutText(`${originalName} ${JSON.stringify(args)}`, longestResult);
    this.#add(`=== ${call}\n${cutText(text, longestResult)}`);
  }

  text(): string {
    return this.#entries.join("\n\n");
  }

  #add(entry: string): void {
    this.#entries.push(entry);
    this.#length += entry.length;
    while (this.#length > this.#options.longest && this.#entries.length > 1)
      this.#length -= this.#entries.shift()!.length;
  }
}
