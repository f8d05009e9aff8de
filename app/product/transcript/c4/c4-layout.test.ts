/*
 * Covers the time limits of the layout with a worker that never answers by itself, and the removal
 * of Markdown from descriptions. Fake timers let minutes pass at once.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { effectScope, ref } from "vue";
import { plainDescription } from "./c4-description.ts";
import { type LayoutWorker, useC4Layout } from "./c4-layout.ts";
import { C4_TEXTS } from "./c4-limits.ts";

beforeEach(() => {
  // Vitest runs the returned function after each test.
  vi.useFakeTimers();
  return () => vi.useRealTimers();
});

test("only the model's own layout is given up after a while, not what loads before it", async () => {
  const worker: LayoutWorker = { postMessage: vi.fn(), terminate: vi.fn(), onmessage: null, onerror: null };
  const say = (data: object) => worker.onmessage!.call(worker as Worker, new MessageEvent("message", { data }));
  const layout = () => useC4Layout({ source: ref("model {}"), partial: ref(false), createWorker: () => worker });
  const { error, pending } = effectScope().run(layout)!;
  // Still within the 180 seconds allowed for loading. Readiness then starts a new limit of 30
  // seconds, which 29 do not reach and 31 do.
  await vi.advanceTimersByTimeAsync(100_000);
  say({ isReady: true });
  await vi.advanceTimersByTimeAsync(29_000);
  expect([error.value, pending.value]).toEqual(["", true]);
  await vi.advanceTimersByTimeAsync(2_000);
  expect([error.value, pending.value]).toEqual([C4_TEXTS.tooSlow, false]);
});

test("a description loses its formatting, and no letter of its names", () => {
  // Underscores inside a name, a lone # and the asterisks between digits are not formatting and
  // have to survive.
  const written = "Reads order_items of C# for $2*3*4$";
  expect(plainDescription({ txt: written })).toBe(written);
  expect(plainDescription({ md: `# Sums\n**Reads** \`order_items\` of _C#_ for $2*3*4$` })).toBe(`Sums\n${written}`);
});
