import { onTestFinished, vi } from "vitest";

const model = (id: string, name: string, more: object) => ({
  id,
  name,
  tool_call: true,
  reasoning: true,
  release_date: "2026-01-10",
  modalities: { input: ["text", "image"], output: ["text"] },
  limit: { context: 200_000, output: 64_000 },
  ...more,
});
const listed = (...models: { id: string }[]) => ({
  models: Object.fromEntries(models.map((entry) => [entry.id, entry])),
});

/** A small document in the form of the public model catalog. Its prices are made up. */
export const MODEL_CATALOG = {
  anthropic: listed(
    model("claude-opus-4-9", "Claude Opus 4.9", { cost: { input: 5, output: 25, cache_read: 0.5, cache_write: 6 } }),
    model("claude-opus-4-1", "Claude Opus 4.1", { release_date: "2025-08-05", cost: { input: 15, output: 75 } }),
  ),
  openai: listed(
    model("gpt-9", "GPT 9", { cost: { input: 1, output: 10 } }),
    model("gpt-9-lite", "GPT 9 Lite", { cost: { input: 1 } }),
    model("gpt-old", "GPT Old", { release_date: "2023-01", cost: { input: 1, output: 1 } }),
    model("gpt-old-latest", "GPT Old", { release_date: "2023-01" }),
    model("speech", "Speech", { tool_call: false }),
    { id: "bare" },
  ),
  groq: listed(
    model("moonshotai/kimi-k2-instruct", "Kimi K2", {}),
    model("odd", "Odd", { cost: { input: -1, output: "2" } }),
  ),
  alibaba: listed(
    model("qwen3-8b", "Qwen3 8B", { open_weights: true }),
    model("qwen3-8b-long", "Qwen3 8B Instruct Long", { open_weights: true }),
    model("qwen-max", "Qwen Max 8B", {}),
  ),
};

/** When the catalog above is new. */
export const CATALOG_DAY = "2026-03-15T12:00:00.000Z";

/** Sets the clock for the running test, and leaves timers as they are. */
export function setClock(instant: string): void {
  vi.useFakeTimers({ toFake: ["Date"], now: new Date(instant) });
  onTestFinished(() => void vi.useRealTimers());
}
