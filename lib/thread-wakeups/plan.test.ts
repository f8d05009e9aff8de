/*
 * Checks planWakeup and planSchedule against a fixed clock, with requests first parsed by the
 * tools' own body schemas. The wake-up test covers the limits of the delay and the plan that comes
 * out. Schedules run through a table whose second column is either a part of the expected plan or
 * a part of the expected error text.
 */
import { expect, test } from "vitest";
import type { z } from "zod";
import { threadScheduleBody, threadWakeupBody } from "../mcp/tools/wakeups.ts";
import { planSchedule, planWakeup } from "./plan.ts";

/**
 * A Monday at noon UTC. The instants expected below count from it, so moving it means working them
 * out again.
 */
const NOW = new Date("2026-05-04T12:00:00.000Z");
/**
 * Parses before it plans, so toThrow sees the schema's errors as well as those of planSchedule.
 */
const schedule = (request: Partial<z.input<typeof threadScheduleBody>>) =>
  planSchedule(threadScheduleBody.parse({ action: "create", reason: "Look at the sales", ...request }), NOW);

test("a wake-up comes after its delay, and its reason is one line", () => {
  const body = (delaySeconds: unknown) => threadWakeupBody.safeParse({ delaySeconds, reason: " the\n build " });
  expect([59, 86_401].map((delay) => body(delay).success)).toEqual([false, false]);
  // The delay arrives as the text "60" and must count as a number: 12:00:00 plus 60 seconds is
  // 12:01:00.
  expect(planWakeup(body("60").data!, NOW)).toMatchObject({
    kind: "wakeup",
    reason: "the build",
    nextFireAt: "2026-05-04T12:01:00.000Z",
    maxOccurrences: 1,
  });
});

// The limits of at are tried on both sides: 12:00:59 passes thanks to the second of slack and
// 12:00:58 does not; exactly 30 days pass and one millisecond more is refused.
test.each([
  // Without an offset a time is in UTC, wherever the Mac stands.
  [{ at: "2026-05-04T14:00" }, { nextFireAt: "2026-05-04T14:00:00.000Z", maxOccurrences: 1, expiresAt: null }],
  [{ at: "2026-05-04T14:00:00+02:00", everyMinutes: 5 }, "at must be between 60 seconds and 30 days from now"],
  [{ at: "2026-05-04T12:00:59Z", maxRuns: 1 }, { nextFireAt: "2026-05-04T12:00:59.000Z" }],
  [{ at: "2026-05-04T12:00:58Z" }, "(it is 2026-05-04T12:00:00.000Z)"],
  [{ at: "2026-06-03T12:00:00Z" }, { nextFireAt: "2026-06-03T12:00:00.000Z" }],
  [{ at: "2026-06-03T12:00:00.001Z" }, "at must be"],
  [{ at: "May 5, 2026 9:00" }, "Give an ISO 8601 date and time"],
  [{ at: "2026-05-04T14:00Z", maxRuns: 2 }, "maxRuns applies to a recurrence"],
  [
    { everyMinutes: 5, prompt: "Look at the sales" },
    {
      nextFireAt: "2026-05-04T12:05:00.000Z",
      recurrence: { kind: "interval", seconds: 300 },
      maxOccurrences: 10,
      expiresAt: "2026-05-11T12:00:00.000Z",
      prompt: null,
    },
  ],
  [{ everyMinutes: 60, until: "2026-05-04T13:00:00Z" }, "until must be after the first run."],
  [{ everyMinutes: 60, until: "2026-07-04T13:00:00Z" }, "until may be at most 30 days from now."],
  [
    { cron: "0 9 * * mon-fri", timezone: "Europe/Berlin" },
    {
      nextFireAt: "2026-05-05T07:00:00.000Z",
      recurrence: { kind: "cron", expression: "0 9 * * mon-fri", timezone: "Europe/Berlin" },
    },
  ],
  [{ cron: "* * * * *" }, "A recurrence may run at most every 5 minutes."],
  [{ cron: "0 9 * * *", timezone: "Europe/Atlantis" }, "Unknown timezone Europe/Atlantis"],
  [{ cron: "0 9 * *" }, "Not a cron expression Tarn can read: 0 9 * * (five fields"],
  [{ cron: "0 9 30 2 *" }, "Not a cron expression"],
])("a schedule of %j", (request, expected) => {
  // A text need only occur within the error, and toMatchObject ignores fields that a row does not
  // list.
  if (typeof expected === "string") expect(() => schedule(request)).toThrow(expected);
  else expect(schedule(request)).toMatchObject(expected);
});
