/*
 * Builds event lists that look like an engine's output, without running one. A tool call is a pair
 * of call and result joined by its id, and a text is an empty part, its deltas and a final part
 * under one part id. A whole run strings these together between a session event and a done event
 * that carries the usage.
 */
import type { TarnEvent } from "#shared/events/tarn-event.ts";

const usage = { inputTokens: 9_000, outputTokens: 700, cacheRead: 0, cacheCreate: 0 };

const call = (id: string, name: "Read" | "Bash", args: Record<string, unknown>): TarnEvent[] => [
  { kind: "tool.call", data: { id, name, args, startedAt: 0 } },
  { kind: "tool.result", data: { id, ok: true, result: "…", elapsedMs: 300 } },
];

/** A text as an engine streams it, a few words at a time. */
export function streamedText(partId: string, text: string): TarnEvent[] {
  // Each piece is one word with the whitespace after it: "Two  words" gives "Two  " and "words".
  // An empty text gives no deltas.
  const pieces = text.match(/\S+\s*/g) ?? [];
  return [
    { kind: "message.part", data: { type: "text", partId, text: "" } },
    ...pieces.map((delta): TarnEvent => ({ kind: "message.part.delta", data: { partId, delta } })),
    { kind: "message.part", data: { type: "text", partId, text, final: true } },
  ];
}

/** The events of a run that looked into some files and answered. */
export function answeredRun(answer: string, elapsedMs: number): TarnEvent[] {
  return [
    { kind: "session", data: { sessionId: "session" } },
    { kind: "status", data: { label: "thinking" } },
    ...call("1", "Read", { path: "src/cart/shipping.ts" }),
    ...call("2", "Bash", { command: "pnpm vitest run src/cart" }),
    ...streamedText("answer", answer),
    { kind: "done", data: { result: { outcome: "done", usage, elapsedMs, model: "small", cost: 0.1 } } },
  ];
}
