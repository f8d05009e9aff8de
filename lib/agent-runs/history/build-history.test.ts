/*
 * Checks how a thread's finished runs become the messages that a new run reads. Most cases take
 * the whole path: selectLocalHistoryRuns picks runs and context, and buildLocalHistory turns both
 * into messages, which are told apart by their source. The runs are made up in bulk, with ids that
 * count up from r0, so that an expected id shows its place in the thread.
 */
import { expect, test } from "vitest";
import { planHistoryWindow, resolveHistoryWindow } from "#lib/agent-engines/history/history-window.ts";
import { project } from "#shared/events/reducer.ts";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import { buildLocalHistory } from "./build-history.ts";
import { type HistoryRun, type StoredSeed, selectLocalHistoryRuns } from "./select-runs.ts";

const answered = (text: string): TarnEvent => ({
  kind: "message.part",
  data: { partId: "p", type: "text", text, final: true },
});
/**
 * Prompts 1, 4, 7 and so on say "never", which makes them conditions that can be pinned; the
 * others are plain.
 */
const runs = (count: number, answer = "ok"): HistoryRun[] =>
  Array.from({ length: count }, (_, index) => {
    const prompt = index % 3 === 1 ? `never ${index}` : `prompt ${index}`;
    return {
      id: `r${index}`,
      prompt,
      transcript: project([answered(answer)]),
      asked: [{ runId: `r${index}`, prompt }],
    };
  });
const window = resolveHistoryWindow();

test("few runs are replayed whole, many are handed over to be summarised", () => {
  const small = buildLocalHistory(runs(10, "x".repeat(20_000)), { visionCapable: false, window });
  expect(small.map(({ source }) => source)).toEqual(Array(20).fill("thread-history"));

  const prior = runs(30, "x".repeat(90_000));
  const context = { turns: prior };
  const sources = buildLocalHistory(prior, { visionCapable: false, window, context }).map(({ source }) => source);
  // Each run gives a prompt and an answer, so the 44 messages before the pins are 22 runs to be
  // summarised, and the 16 replayed ones are the last 8.
  expect(sources.indexOf("thread-history-pinned")).toBe(44);
  expect(sources.filter((source) => source === "thread-history")).toHaveLength(16);
});

test("what is pinned is the first prompt and the latest that set a condition, none of them replayed", () => {
  const finished = runs(70);
  const { runs: prior, context } = selectLocalHistoryRuns(finished, {}, window);
  expect(prior).toHaveLength(60);
  const pinned = buildLocalHistory(prior, { visionCapable: false, window, context }).find(
    ({ source }) => source === "thread-history-pinned",
  );
  // The window's cap leaves r10 to r69. Of the ten turns before them, r0 is the first prompt, and
  // r1, r4 and r7 say "never".
  expect(pinned?.text.match(/runId=\w+/g)).toEqual(["runId=r0", "runId=r1", "runId=r4", "runId=r7"]);
});

test("of many short runs those are outside the window that the next run would not read", () => {
  // Both plans keep the newest 50 runs, 200 - 150 and 59 - 9, but only the longer thread is due
  // for a fold.
  expect(planHistoryWindow(Array(200).fill(100), window)).toMatchObject({ keepFrom: 150, fold: "dispatch" });
  expect(planHistoryWindow(Array(59).fill(100), window)).toMatchObject({ keepFrom: 9, fold: "none" });
});

/**
 * Its times sort after those of the boundary below, so with both stored this summary counts. They
 * are compared as strings, which is why shortened ones work.
 */
const seed: StoredSeed = { text: "Before.", tailStartRunId: "r3", createdAt: "2026-02-02", anchorStartedAt: "2026-02" };
const boundary = {
  id: "w1",
  runId: "r2",
  handoff: { goal: "Sell", constraints: [], decisions: [], unfinished: [], sources: [] },
  batchToolCallIds: ["t"],
  createdAt: "2026-02-01",
  startedAt: "2026-01",
};

// Each row holds what is stored, the runs that are then replayed and the source of the first
// message. With both stored, the later start wins, r3 over r2, yet the handoff still comes first.
// A summary whose run is not found is dropped, and all five runs are replayed.
test.each([
  ["a summary", { seed }, ["r3", "r4"], "compaction-summary"],
  ["a fresh window", { boundary }, ["r2", "r3", "r4"], "context-handoff"],
  ["a summary since then", { boundary, seed }, ["r3", "r4"], "context-handoff"],
  ["an older summary", { boundary, seed: { ...seed, createdAt: "2026-01" } }, ["r2", "r3", "r4"], "context-handoff"],
  ["a summary whose run is gone", { seed: { ...seed, tailStartRunId: "x" } }, runs(5).map(({ id }) => id), undefined],
])("history begins where %s ends", (_, stored, replayed, first) => {
  const { runs: prior, context } = selectLocalHistoryRuns(runs(5), stored, window);
  expect(prior.map(({ id }) => id)).toEqual(replayed);
  const [message] = buildLocalHistory(prior, { visionCapable: false, window, context });
  if (first) expect(message?.source).toBe(first);
});

test("a run without an answer is told of by what it committed", () => {
  const [run] = runs(1);
  // An empty transcript renders no messages and has no final answer, so the commit summary takes
  // the answer's place.
  const messages = buildLocalHistory([{ ...run!, transcript: project([]), commitSummary: "(It committed.)" }], {
    visionCapable: false,
  });
  expect(messages.map(({ text }) => text)).toEqual(["prompt 0", "(It committed.)"]);
});
