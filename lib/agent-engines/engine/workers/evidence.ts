import type { TarnEvent } from "#shared/events/tarn-event.ts";
import type { ToolCall } from "#shared/events/tools.ts";

/** What a worker's tools gave it, so that the lead can look something up without opening the sources again. */
export class Evidence {
  readonly #calls = new Map<string, ToolCall>();
  readonly #entries: string[] = [];

  get isEmpty(): boolean {
    return this.#entries.length === 0;
  }

  take(event: TarnEvent): void {
    if (event.kind === "tool.call") this.#calls.set(event.data.id, event.data);
    if (event.kind !== "tool.result") return;
    const { id, ok, result, error } = event.data;
    const { name = "Tool", originalName = name, args = {} } = this.#calls.get(id) ?? {};
    const given = ok ? result : `failed: ${error}`;
    const text = typeof given === "string" ? given : JSON.stringify(given, null, 1);
    this.#entries.push(`=== ${originalName} ${JSON.stringify(args)}\n${text}\n`);
  }

  text(): string {
    return this.#entries.join("\n");
  }
}
