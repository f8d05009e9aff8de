/*
 * Takes runs through their statuses and checks that a classification or dismissal sticks the first
 * time. The conditions in the SQL updates decide this, and the methods report it by a boolean or
 * by throwing.
 */
import { afterEach, expect, test, vi } from "vitest";
import { temporaryRuns } from "#test/runs.ts";

afterEach(() => vi.useRealTimers());

test("classifications are stored once, a response's only when the run is done", async () => {
  const { runs, submit, bring } = await temporaryRuns();
  const run = submit();
  const { id } = run;
  expect(runs.recordClassification(id, { mode: "asking" })).toBe(true);
  expect(runs.recordClassification(id, { mode: "planning" })).toBe(false);
  // The run isn't done yet, so the update matches no row and leaves the column null for the
  // attempt after `bring`.
  expect(runs.recordResponseClassification(id, { disposition: "complete" })).toBe(false);
  bring(run, "done");
  expect(runs.recordResponseClassification(id, { disposition: "complete" })).toBe(true);
  expect(runs.recordResponseClassification(id, { disposition: "needs_review" })).toBe(false);
  expect(runs.get(id)).toMatchObject({
    classifiedMode: "asking",
    classification: { mode: "asking" },
    responseClassification: { disposition: "complete" },
  });
});

test("a response is dismissed once, and only in its own thread", async () => {
  vi.useFakeTimers({ toFake: ["Date"], now: 0 });
  const { runs, threadId, newThread, submit, bring } = await temporaryRuns();
  const { id } = bring(submit(), "done");
  // Nothing is classified yet, so `json_type` gives NULL and no row matches.
  expect(() => runs.dismissResponseAttention(threadId, id)).toThrow("Completed response not found.");
  runs.recordResponseClassification(id, { disposition: "awaiting_user" });
  expect(() => runs.dismissResponseAttention(newThread(), id)).toThrow("Completed response not found.");
  runs.dismissResponseAttention(threadId, id);
  vi.setSystemTime(1_000);
  // `json_insert` keeps an existing `dismissedAt`, yet the row still counts as changed: the repeat
  // doesn't throw, and the time stays at 0 ms, not 1,000.
  runs.dismissResponseAttention(threadId, id);
  expect(runs.get(id).responseClassification).toEqual({
    disposition: "awaiting_user",
    dismissedAt: "1970-01-01T00:00:00.000Z",
  });
});
