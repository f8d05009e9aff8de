/*
 * Runs StreamMerger on faked time and notes what reaches its write callback: the text of a delta
 * or chunk, or the kind of another event. One merger serves the whole test, so each group of
 * events starts from the timer state that the group before left behind.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import { StreamMerger } from "./stream-merger.ts";

test("pieces that follow each other quickly come together, in their order and whole", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const written: unknown[] = [];
  const merger = new StreamMerger((event) =>
    written.push("delta" in event.data ? event.data.delta : "chunk" in event.data ? event.data.chunk : event.kind),
  );
  const text = (delta: string, partId = "p"): TarnEvent => ({ kind: "message.part.delta", data: { partId, delta } });
  const output = (chunk: string, stream: "stdout" | "stderr"): TarnEvent => ({
    kind: "tool.output",
    data: { id: "t", chunk, stream },
  });
  for (const event of [text("a"), text("b"), text("c"), text("x", "q")]) merger.take(event);
  expect(written).toEqual(["a", "bc"]);
  vi.advanceTimersByTime(1_000);
  expect(written).toEqual(["a", "bc", "x"]);
  for (const event of [output("1", "stdout"), output("2", "stdout"), output("3", "stderr")]) merger.take(event);
  merger.take({ kind: "status", data: { label: "Working" } });
  expect(written.slice(3)).toEqual(["1", "2", "3", "status"]);

  merger.take(text("The"));
  written.length = 0;
  // "The" went out at once and started the 100 ms timer. Pieces then come every 30 ms: those at
  // 30, 60 and 90 leave as "123" at 100. At 300 the timer fires before the piece of that moment is
  // taken, so "0" opens the next group, "0123". The last "0", taken at 600, is still held.
  for (let piece = 1; piece <= 20; piece++) {
    vi.advanceTimersByTime(30);
    merger.take(text(`${piece % 10}`));
  }
  expect(written).toEqual(["123", "456", "789", "0123", "456", "789"]);
});
