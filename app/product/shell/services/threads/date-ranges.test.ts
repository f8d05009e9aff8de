import { expect, test } from "vitest";
import { matchesDateRange } from "./date-ranges.ts";

test.each([
  // In Berlin it is 00:30 on 10 March; the day began at 23:00 UTC.
  ["today", "Europe/Berlin", "2026-03-09T23:30:00Z", "2026-03-09T23:00:00Z", "2026-03-09T22:59:59Z"],
  ["yesterday", "Europe/Berlin", "2026-03-09T23:30:00Z", "2026-03-08T23:00:00Z", "2026-03-09T23:00:00Z"],
  ["week", "Europe/Berlin", "2026-03-09T23:30:00Z", "2026-03-03T23:00:00Z", "2026-03-03T22:59:59Z"],
  // Clocks went forward at 2:00 on 8 March in New York, so that the day began at 05:00 UTC and not at 04:00.
  ["today", "America/New_York", "2026-03-08T20:00:00Z", "2026-03-08T05:00:00Z", "2026-03-08T04:59:59Z"],
  ["yesterday", "America/New_York", "2026-03-09T12:00:00Z", "2026-03-08T05:00:00Z", "2026-03-08T04:59:59Z"],
  ["14d", "UTC", "2026-03-15T12:00:00Z", "2026-03-01T12:00:00Z", "2026-03-01T11:59:59Z"],
  ["older-than-30d", "UTC", "2026-03-31T12:00:00Z", "2026-03-01T11:59:59Z", "2026-03-01T12:00:00Z"],
])("%s in %s at %s holds %s and not %s", (range, timeZone, now, inside, outside) => {
  const holds = (date: string) => matchesDateRange(new Date(date), range, { now: new Date(now), timeZone });
  expect([holds(inside), holds(outside)]).toEqual([true, false]);
});

test.each(["all", "someday", "constructor"])("%s holds every date", (range) => {
  expect(matchesDateRange(new Date(0), range)).toBe(true);
});
