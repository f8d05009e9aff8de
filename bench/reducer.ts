/*
 * Holds two benchmarks of `project`, which folds a run's events into a transcript. The first sets
 * it against parsing the JSON of the same events, a floor that grows with their number. The second
 * asks whether an event costs more in a long run than in a short one. Events and JSON are made
 * before the clock starts, and of five tries the fastest counts.
 */
import { project } from "#shared/events/reducer.ts";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import { type Benchmark, fastest } from "./benchmark.ts";

/**
 * At 200 deltas a part this makes 500 parts, and with three more events for each, 101,500 events
 * in all.
 */
const DELTAS = 100_000;
const DELTAS_OF_A_PART = 200;

export const reducer: Benchmark = {
  name: "folding 100,000 streamed deltas into a transcript, against parsing their JSON",
  limit: 3,
  async run() {
    const events = streamedAnswer();
    const lines = events.map((event) => JSON.stringify(event));
    return {
      floor: fastest(5, () => lines.forEach((line) => void JSON.parse(line))),
      measured: fastest(5, () => project(events)),
    };
  },
};

const PARTS = 1_000;
const TIMES = 16;

export const longRun: Benchmark = {
  name: "folding a run of many parts, against as many events in runs of a sixteenth",
  limit: 3,
  async run() {
    // Six events a part give 6,000 for the short run and 96,000 for the long one, as many as 16
    // folds of the short. A fold that looked through all parts at each event would come out near
    // 16.
    const [short, long] = [variedRun(PARTS), variedRun(PARTS * TIMES)];
    return {
      floor: fastest(5, () => {
        for (let time = 0; time < TIMES; time++) project(short);
      }),
      measured: fastest(5, () => project(long)),
    };
  },
};

/** Parts that grow again after their tool calls, and workers beside them. */
function variedRun(parts: number): TarnEvent[] {
  return Array.from({ length: parts }, (_, index): TarnEvent[] => {
    // Each part gets its second delta after a tool call and its result, so the fold has to find it
    // by its id rather than take the newest entry.
    const [partId, id] = [`part ${index}`, `${index}`];
    return [
      { kind: "message.part", data: { type: "text", partId, text: "" } },
      { kind: "message.part.delta", data: { partId, delta: "a few words" } },
      { kind: "tool.call", data: { id, name: "Bash", args: { command: "ls" }, startedAt: index } },
      { kind: "tool.result", data: { id, ok: true, result: "README.md", elapsedMs: 4 } },
      { kind: "message.part.delta", data: { partId, delta: " more" } },
      { kind: "worker.output", data: { workerId: "w", partId: id, kind: "text", text: "a", at: 1 } },
    ];
  }).flat();
}

/** A long run as engines stream it: parts that grow by a few words at a time, each followed by a tool call. */
function streamedAnswer(): TarnEvent[] {
  const events: TarnEvent[] = [];
  for (let index = 0; index < DELTAS; index++) {
    const part = Math.floor(index / DELTAS_OF_A_PART);
    const partId = `part-${part}`;
    // True for the first delta of each part: index 200 opens part 1. The part has to be announced
    // before its deltas, and the tool call with the same number comes ahead of both.
    if (index % DELTAS_OF_A_PART === 0) {
      events.push(
        { kind: "tool.call", data: { id: `call-${part}`, name: "Bash", args: { command: "ls" }, startedAt: index } },
        { kind: "tool.result", data: { id: `call-${part}`, ok: true, result: "README.md", elapsedMs: 4 } },
        { kind: "message.part", data: { type: "text", partId, text: "" } },
      );
    }
    events.push({ kind: "message.part.delta", data: { partId, delta: "a few more words " } });
  }
  return events;
}
