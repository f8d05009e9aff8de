/*
 * Builds events as a conversation would deliver them: words, reasoning, tool calls with their
 * results, and the end of a run. One counter numbers the parts and calls and also spaces the start
 * times, so ids and times depend on the order in which the builders are called.
 */
import type { TarnEvent, TarnEventData } from "#shared/events/tarn-event.ts";
import type { ToolCall } from "#shared/events/tools.ts";

let count = 0;
/**
 * Months count from zero, so 5 is June.
 */
const START = Date.UTC(2026, 5, 18, 11, 5);

export const said = (text: string, phase?: "commentary" | "final_answer"): TarnEvent => ({
  kind: "message.part",
  data: { type: "text", partId: `text-${++count}`, text, final: true, ...(phase && { phase }) },
});

export const thought = (text: string, durationMs: number): TarnEvent => ({
  kind: "message.part",
  data: { type: "reasoning", partId: `thought-${++count}`, text, final: true, durationMs },
});

type Tool = Partial<Omit<ToolCall, "args">> & Pick<ToolCall, "name">;
/**
 * A result cannot bring its own id, since `called` gives it that of its call.
 */
type Came = Partial<Omit<TarnEventData<"tool.result">, "id">>;

/** A call with what came of it; without that it still runs. */
export function called(tool: Tool, args: Record<string, unknown>, came?: Came): TarnEvent[] {
  const id = tool.id ?? `call-${++count}`;
  // The counter rises again here. A first call without an id is `call-1` and starts two seconds
  // after `START`. A `startedAt` in `tool` takes precedence, as it is spread last.
  const startedAt = START + 1_000 * ++count;
  return [
    { kind: "tool.call", data: { id, args, startedAt, ...tool } },
    ...(came ? [{ kind: "tool.result" as const, data: { id, ok: true, elapsedMs: 300, ...came } }] : []),
  ];
}

/** A tool that is none of the common ones. */
export const other = (originalName: string, args: Record<string, unknown>, came?: Came) =>
  called({ name: "Fallback", originalName }, args, came);

/** What the shell answers. */
export const command = (output: string, exitCode = 0, durationMs = 1_200): Came => ({
  result: {
    status: exitCode === 0 ? "completed" : "failed",
    output,
    exitCode,
    durationMs,
    outputBytes: output.length,
    timedOut: false,
    outputTruncated: false,
  },
});

const usage = { inputTokens: 9_000, outputTokens: 700, cacheRead: 0, cacheCreate: 0 };
export const done = (elapsedMs: number): TarnEvent => ({
  kind: "done",
  data: { result: { outcome: "done", usage, elapsedMs, model: "small", cost: 0.1 } },
});
