/*
 * Checks when a wakeup fires next and how the texts about it read. The cases start from one hourly
 * wakeup and change single fields of it. The note is also sent through its parser, so that the
 * writer and the reader of the format stay in step.
 */
import { expect, test } from "vitest";
import { parseWakeupNotice } from "#shared/wakeups/wakeup-notice.ts";
import { nextOccurrence } from "./fire.ts";
import { describeWakeup, formatDelay, wakeupNote } from "./texts.ts";
import type { Wakeup } from "./wakeup.ts";

/**
 * One of at most three runs is done, so the one due at 10:00 is run 2.
 */
const hourly: Wakeup = {
  id: "4f1f2b11",
  threadId: "thread",
  kind: "schedule",
  reason: "Look at the sales",
  prompt: "Compare them\n\nwith yesterday's.",
  createdByRunId: null,
  nextFireAt: "2026-05-04T10:00:00.000Z",
  recurrence: { kind: "interval", seconds: 3_600 },
  maxOccurrences: 3,
  occurrences: 1,
  expiresAt: "2026-05-05T00:00:00.000Z",
  state: "pending",
  endedReason: null,
  lastFiredAt: null,
  lastRunId: null,
  createdAt: "2026-05-04T08:00:00.000Z",
};

// Times are counted in whole intervals from the due time, not from the firing. After a firing at
// 12:30, the 11:00 and 12:00 runs are skipped and 13:00 is next. A time that equals expiresAt
// still counts, as the third case shows. With two occurrences done, the firing itself is the third
// and last.
test.each([
  ["2026-05-04T10:00:01Z", {}, "2026-05-04T11:00:00.000Z"],
  ["2026-05-04T12:30:00Z", {}, "2026-05-04T13:00:00.000Z"],
  ["2026-05-04T23:30:00Z", {}, "2026-05-05T00:00:00.000Z"],
  ["2026-05-05T00:00:00Z", {}, null],
  ["2026-05-04T10:00:01Z", { occurrences: 2 }, null],
  ["2026-05-04T10:00:01Z", { recurrence: null }, null],
])("what fires at %s with %j fires next at %s", (firedAt, fields, next) => {
  expect(nextOccurrence({ ...hourly, ...fields }, hourly.nextFireAt!, new Date(firedAt))).toBe(next);
});

// Berlin's clocks go forward from 2:00 on 29 March, and back from 3:00 on 25 October.
test.each([
  ["2026-03-28T12:00Z", "30 2 * * *", ["29T01:00", "30T00:30", "31T00:30"]],
  ["2026-10-24T12:00Z", "30 2 * * *", ["25T00:30", "26T01:30", "27T01:30"]],
  ["2026-10-25T00:00Z", "30 * * * *", ["25T00:30", "25T01:30", "25T02:30"]],
])("from %s on, %s fires once for each of its times", (from, expression, times) => {
  // The high limit and the missing expiry keep both from ending the series early.
  const wakeup: Wakeup = {
    ...hourly,
    recurrence: { kind: "cron", expression, timezone: "Europe/Berlin" },
    maxOccurrences: 50,
    expiresAt: null,
  };
  let due = new Date(from).toISOString();
  const fired = times.map(() => {
    // A little late, as timers are.
    due = nextOccurrence(wakeup, due, new Date(Date.parse(due) + 70_000))!;
    // Cuts out day, hour and minute, so 2026-10-25T00:30:00.000Z becomes 25T00:30. The March texts
    // only supply lengths, which are the same for October.
    return due.slice("2026-03-".length, "2026-03-29T01:00".length);
  });
  // On 29 March 2:30 does not exist in Berlin, and the run moves to 01:00 UTC, which is 3:00
  // there. On 25 October 2:30 comes twice: the daily schedule takes the first, 00:30 UTC, and
  // waits for the next day, while the hourly one takes both.
  expect(fired).toEqual(times);
});

// Values round to the nearest unit, so 59.6 seconds are already a minute. Just under two days
// still reads in hours and minutes, whereas 60 hours, two and a half days, read as 3d. A negative
// delay counts as zero.
test.each([
  [-5_000, "0s"],
  [59_400, "59s"],
  [59_600, "1m"],
  [90_000, "2m"],
  [3_599_000, "1h"],
  [90 * 60_000, "1h 30m"],
  [(47 * 60 + 59) * 60_000, "47h 59m"],
  [60 * 3_600_000, "3d"],
])("%d milliseconds are %s", (ms, text) => {
  expect(formatDelay(ms)).toBe(text);
});

test("the window reads in the note what the agent is told", () => {
  const firedAt = new Date("2026-05-04T10:02:01Z");
  // The firing is 2 minutes and 1 second after the due time, which the notice gives as "2m".
  const fire = { scheduledFor: hourly.nextFireAt!, firedAt, late: true, nextFireAt: "2026-05-04T11:00:00.000Z" };
  const notice = parseWakeupNotice(wakeupNote(hourly, fire));
  expect(notice).toEqual({
    kind: "schedule",
    reason: hourly.reason,
    dueAt: "2026-05-04T10:00:00Z",
    firedAt: "2026-05-04T10:02:01Z",
    lateBy: "2m",
    prompt: hourly.prompt,
    run: { number: 2, of: 3 },
  });
  // Two runs are done, so this is the third of three, and the null nextFireAt says that none
  // follows.
  const last = wakeupNote({ ...hourly, occurrences: 2 }, { ...fire, late: false, nextFireAt: null });
  expect(last).toContain("This is the schedule's last run (it reached its limit of 3 runs).");
  expect(parseWakeupNotice(last)).toMatchObject({ lateBy: null, run: { last: true } });
  // From 09:10 to 10:00 are the 50 minutes in the text.
  expect(describeWakeup(hourly, new Date("2026-05-04T09:10:00Z"))).toBe(
    "schedule every 1h, run 2 of at most 3 in 50m (2026-05-04T10:00:00Z): Look at the sales",
  );
});
