/*
 * Checks that the listings fall back on insertion order when submission times tie.
 */
import { afterEach, expect, test, vi } from "vitest";
import { temporaryRuns } from "#test/runs.ts";

afterEach(() => vi.useRealTimers());

test("runs of one instant keep the order in which they came", async () => {
  // With the clock standing still, all five runs share one `submitted_at`, which leaves `rowid` to
  // order them.
  vi.useFakeTimers({ toFake: ["Date"] });
  const { runs, threadId, submit } = await temporaryRuns();
  const ids = Array.from({ length: 5 }, () => submit().id);
  expect(runs.listForThread(threadId).map(({ id }) => id)).toEqual(ids);
  expect(runs.liveIds(threadId)).toEqual(ids);
  expect(runs.listForConversation(threadId).map(({ run }) => run.id)).toEqual(ids.toReversed());
});
