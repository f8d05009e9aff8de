/*
 * Checks the order of the groups and the day limits between them, with a fixed time in place of
 * the clock.
 */
import { expect, test } from "vitest";
import { listedRun, listedThread } from "#test/listed-threads.ts";
import { toThreadSummary } from "../../services/threads/to-thread-summary.ts";
import { groupThreads } from "./thread-groups.ts";

/**
 * Months count from 0, so this is 30 March at 9:00 local time.
 */
const now = new Date(2026, 2, 30, 9, 0);

test("threads stand under their day, unless they need the person or are pinned", () => {
  // Day numbers outside the month roll over: −40 in March is 19 January, 70 days back.
  const changed = (number: number, day: number, hour: number, fields = {}) =>
    toThreadSummary(listedThread(number, { updatedAt: new Date(2026, 2, day, hour).toISOString(), ...fields }));
  const groups = groupThreads(
    [
      changed(1, 30, 10),
      changed(2, 30, 0),
      changed(3, 29, 23),
      changed(4, 28, 1, { latestRun: listedRun("running", { pendingAsk: "question" }), isPinned: true }),
      changed(5, 27, 1, { isPinned: true }),
      changed(6, 23, 1),
      changed(7, 22, 23),
      changed(8, -40, 0),
    ],
    now,
  );
  // The 23rd is 7 days back and still last week; the 22nd is 8 and falls to last month.
  expect(groups.map(({ label, threads }) => [label, ...threads.map(({ title }) => title.slice(7))])).toEqual([
    ["Needs you", "4"],
    ["Pinned", "5"],
    ["Today", "1", "2"],
    ["Yesterday", "3"],
    ["Last week", "6"],
    ["Last month", "7"],
    ["Older", "8"],
  ]);
});
