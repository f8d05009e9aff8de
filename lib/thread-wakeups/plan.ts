/*
 * Turns a parsed tool request into a WakeupPlan, or throws WakeupRefused with the reason.
 * planWakeup takes a delay; planSchedule takes a single time, an interval or a cron expression.
 * Neither reads the clock or stores anything: the caller passes now, and the limits and the first
 * fire are computed from it. For cron the first two fires are looked up, which shows both that the
 * expression can be met and how close together its runs are.
 */
import type { z } from "zod";
import type { threadScheduleBody, threadWakeupBody } from "../mcp/tools/wakeups.ts";
import type { Cadence } from "./cron.ts";
import { nextCronFire, validTimezone } from "./cron.ts";
import { WakeupRefused } from "./refused.ts";
import type { Recurrence, WakeupPlan } from "./wakeup.ts";

const MINUTE_MS = 60_000;
const DAY_MS = 24 * 60 * MINUTE_MS;
const MIN_LEAD_MS = MINUTE_MS;
/** An agent counts from a moment ago. */
const SLACK_MS = 1_000;
const MAX_DAYS = 30;
const DEFAULT_DAYS = 7;
const MIN_INTERVAL_MINUTES = 5;
const DEFAULT_MAX_RUNS = 10;

const instant = (ms: number) => new Date(ms).toISOString();
/** The notes that carry it are read line by line. */
const oneLine = (text: string) => text.replace(/\s+/g, " ");

export function planWakeup({ action, delaySeconds, reason }: z.infer<typeof threadWakeupBody>, now: Date): WakeupPlan {
  // A delay of 0 or an empty reason counts as missing.
  if (action !== "set" || !delaySeconds || !reason)
    throw new WakeupRefused("A wake-up needs delaySeconds and a reason.");
  return {
    kind: "wakeup",
    reason: oneLine(reason),
    prompt: null,
    nextFireAt: instant(now.getTime() + delaySeconds * 1_000),
    recurrence: null,
    maxOccurrences: 1,
    expiresAt: null,
  };
}

export function planSchedule(body: z.infer<typeof threadScheduleBody>, now: Date): WakeupPlan {
  const { action, at, cron, everyMinutes, maxRuns, prompt, reason, until } = body;
  if (action !== "create" || !reason) throw new WakeupRefused("A schedule needs a reason and a time.");
  // With now at 12:00:00 this is 12:00:59, so "in one minute" still passes when a second went by
  // since the agent worked it out.
  const earliest = now.getTime() + MIN_LEAD_MS - SLACK_MS;
  const horizon = now.getTime() + MAX_DAYS * DAY_MS;
  // Date.parse takes a date-time without an offset as local time, so the text must carry its
  // offset by the time it gets here.
  const atMs = at ? Date.parse(at) : null;
  if (atMs !== null && (atMs < earliest || atMs > horizon))
    throw new WakeupRefused(
      `at must be between 60 seconds and ${MAX_DAYS} days from now (it is ${now.toISOString()}).`,
    );
  // A prompt equal to the reason is dropped, since wakeupNote would print the same words twice.
  const plan = {
    kind: "schedule" as const,
    reason: oneLine(reason),
    prompt: prompt && prompt !== reason ? prompt : null,
  };

  if (!everyMinutes && !cron) {
    if (atMs === null) throw new WakeupRefused("Give at, everyMinutes or cron.");
    if (maxRuns !== undefined && maxRuns !== 1)
      throw new WakeupRefused("maxRuns applies to a recurrence (everyMinutes or cron).");
    return { ...plan, nextFireAt: instant(atMs), recurrence: null, maxOccurrences: 1, expiresAt: null };
  }

  // The default end counts from now, not from the first run.
  const end = until ? Date.parse(until) : now.getTime() + DEFAULT_DAYS * DAY_MS;
  if (end > horizon) throw new WakeupRefused(`until may be at most ${MAX_DAYS} days from now.`);
  let first: number;
  let recurrence: Recurrence;
  if (cron) {
    const cadence = { expression: cron, timezone: body.timezone ?? "UTC" };
    // Searching from earliest holds cron to the same lead time as at: a fire due sooner is passed
    // over.
    first = firstCronFire(cadence, earliest);
    recurrence = { kind: "cron", ...cadence };
  } else {
    const seconds = everyMinutes! * 60;
    // Without at, the first run is a whole interval away: everyMinutes 5 at 12:00 starts at 12:05.
    first = atMs ?? now.getTime() + seconds * 1_000;
    recurrence = { kind: "interval", seconds };
  }
  // An end equal to the first run is refused too: everyMinutes 60 at 12:00 with until 13:00 fails.
  if (end <= first) throw new WakeupRefused("until must be after the first run.");
  return {
    ...plan,
    nextFireAt: instant(first),
    recurrence,
    maxOccurrences: maxRuns ?? DEFAULT_MAX_RUNS,
    expiresAt: instant(end),
  };
}

function firstCronFire(cadence: Cadence, earliest: number): number {
  const { expression, timezone } = cadence;
  if (!validTimezone(timezone))
    throw new WakeupRefused(`Unknown timezone ${timezone}; give an IANA name such as Europe/Berlin.`);
  const [first, second] = firstTwoFires(cadence, new Date(earliest));
  if (!first || !second)
    throw new WakeupRefused(
      `Not a cron expression Tarn can read: ${expression} (five fields: minute hour day month weekday).`,
    );
  // "* * * * *" puts the two fires 60,000 ms apart, under the 300,000 ms required.
  if (second.getTime() - first.getTime() < MIN_INTERVAL_MINUTES * MINUTE_MS)
    throw new WakeupRefused(`A recurrence may run at most every ${MIN_INTERVAL_MINUTES} minutes.`);
  return first.getTime();
}

function firstTwoFires(cadence: Cadence, from: Date): (Date | null)[] {
  try {
    const first = nextCronFire(cadence, from);
    // When there is no first fire, the null is passed on and no second search is made.
    return [first, first && nextCronFire(cadence, first)];
  } catch {
    return []; // It cannot be read, and neither can one that names no time.
  }
}
