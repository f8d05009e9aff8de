/*
 * Runs sample events through `tarnEventSchema` and `runEventSchema` and pins both what a parse
 * returns and what it refuses. The constants below are small valid payloads that the rows spread
 * and then extend or spoil, so a change to one of them reaches many rows. The first table compares
 * the parsed output, where defaults, dropped fields and trimming show. The second expects a
 * refusal for each row, and the last test covers the place and time that a numbered event adds.
 */
import { expect, test } from "vitest";
import { runEventSchema, tarnEventSchema } from "./tarn-event.ts";

const token = "0f0e0d0c-0b0a-0908-0706-050403020100";
/**
 * Leaves out both cache counts, so that the rows can show their default of 0. Inside `modelUsage`
 * the same counts have no default, which is why that row writes them out.
 */
const usage = { inputTokens: 1, outputTokens: 2 };
/**
 * Has no `cost`, so that parsing has to fill in 0.
 */
const result = { outcome: "done", stopReason: "length", usage, elapsedMs: 5, model: "m" };
const summary = {
  goal: "g",
  constraints: [],
  progress: { done: [], inProgress: [], blocked: [] },
  keyDecisions: [],
  workingPatterns: [],
  failedApproaches: [],
  nextSteps: [],
  relevantFiles: [],
};
const compaction = { turns: 1, fromTokens: 2, toTokens: 1, model: "m", elapsedMs: 1, summarized: true };
const ask = { token: "t", prompt: "Why?" };

test.each<[what: string, kind: string, data: object, read: object]>([
  [
    "counts no lines where none are told",
    "file.change",
    { path: "a", kind: "modify" },
    { path: "a", kind: "modify", additions: 0, deletions: 0 },
  ],
  ["counts no cached tokens where none are told", "usage", usage, { ...usage, cacheRead: 0, cacheCreate: 0 }],
  [
    "reads a result without a cost as free",
    "done",
    { result },
    { result: { ...result, cost: 0, usage: { ...usage, cacheRead: 0, cacheCreate: 0 } } },
  ],
  ["has no steps where none are told", "browser.command", { token }, { token, steps: [] }],
  [
    "drops what a call does not name and keeps its arguments",
    "tool.call",
    { id: "1", name: "Bash", args: { command: "ls", deep: { more: [1] } }, startedAt: 1, more: 1 },
    { id: "1", name: "Bash", args: { command: "ls", deep: { more: [1] } }, startedAt: 1 },
  ],
  [
    "keeps what media do not name",
    "tool.media",
    { id: "1", result: { recordingKey: "k", more: 1 }, more: 1 },
    { id: "1", result: { recordingKey: "k", more: 1 } },
  ],
  [
    "trims the criteria of a goal",
    "question.ask",
    { ...ask, goalCriteria: [" All tests pass "] },
    { ...ask, goalCriteria: ["All tests pass"] },
  ],
  [
    "keeps an empty reason of the provider",
    "done",
    { result: { ...result, cost: 1, providerDetails: { provider: "p", stopReason: null } } },
    { result: { ...result, cost: 1, usage: expect.anything(), providerDetails: { provider: "p", stopReason: null } } },
  ],
  [
    "keeps a summary of empty lists",
    "summarization.end",
    { ...compaction, structured: summary },
    { ...compaction, structured: summary },
  ],
])("%s (%s)", (_, kind, data, read) => {
  // `toEqual` fails on a leftover field that has a value, so the rows with `more: 1` prove that it
  // was dropped or kept.
  expect(tarnEventSchema.parse({ kind, data })).toEqual({ kind, data: read });
});

// Each row departs from a valid event in one respect. The address of 2,049 characters is one over
// `LIVE_FRAME_URL_MAX`, and the `modelUsage` row lacks only its required `cost`.
test.each<[kind: string, data: object, message?: string]>([
  ["tool.Call", { id: "1", name: "Bash", args: {}, startedAt: 1 }],
  ["toString", {}],
  ["tool.call", { id: "1", name: "MyTool", args: {}, startedAt: 1 }],
  ["tool.frame", { id: "1", jpeg: "", url: "u".repeat(2_049) }],
  ["browser.command", { token: "first" }],
  ["question.ask", { ...ask, goalCriteria: [] }],
  ["question.ask", { ...ask, goalCriteria: Array(13).fill("c") }],
  ["question.ask", { ...ask, goalCriteria: ["  "] }, "Criterion cannot be blank."],
  ["question.ask", { ...ask, goalCriteria: ["c".repeat(2_000) + " "] }],
  [
    "question.ask",
    { ...ask, sandboxSecret: { app: "web", name: "VITE_KEY" } },
    "Use an uppercase server-side secret name, not a public or sandbox-reserved variable.",
  ],
  [
    "question.ask",
    { ...ask, sandboxSecret: { app: "web", name: "K".repeat(129) } },
    "Use an uppercase server-side secret name, not a public or sandbox-reserved variable.",
  ],
  ["question.ask", { ...ask, sandboxSecret: { app: "web app", name: "KEY" } }],
  ["done", { result: { ...result, usage: undefined } }],
  ["done", { result: { ...result, stopReason: "truncated" } }],
  ["done", { result: { ...result, providerDetails: { provider: "p", apiErrorStatus: 429.5 } } }],
  [
    "done",
    {
      result: {
        ...result,
        providerDetails: { provider: "p", modelUsage: { m: { ...usage, cacheRead: 0, cacheCreate: 0 } } },
      },
    },
  ],
  ["summarization.end", { ...compaction, structured: { ...summary, relevantFiles: undefined } }],
])("an event that does not fit is refused whole: %s %j", (kind, data, message) => {
  // `safeParse` returns the error instead of throwing it, so its message can be compared too.
  const { error } = tarnEventSchema.safeParse({ kind, data });
  expect(error).toBeDefined();
  // Only the first issue is compared; a row without a message just has to be refused.
  if (message) expect(error?.issues[0]?.message).toBe(message);
});

test("a numbered event has a whole place and time", () => {
  const event = { kind: "session", data: { sessionId: "s" } };
  // Each side of the intersection strips what it does not name, and the two outputs are merged.
  // `seq` and `ts` therefore survive, while `more`, which neither side names, is lost.
  expect(runEventSchema.parse({ ...event, seq: 0, ts: 5, more: 1 })).toEqual({ ...event, seq: 0, ts: 5 });
  expect(runEventSchema.safeParse({ ...event, seq: -1, ts: 5 }).success).toBe(false);
  expect(runEventSchema.safeParse({ ...event, seq: 1, ts: 5.5 }).success).toBe(false);
});
