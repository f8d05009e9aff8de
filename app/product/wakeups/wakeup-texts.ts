/*
 * Turns wake-ups into English text: one line for the soonest, and a row for each. Both entry
 * points take the present moment as `now` in milliseconds and share one sorting by due time. An
 * entry whose nextRunAt is null has no place in that order: the one line passes over it, while the
 * rows put it at the end.
 */
import type { WakeupView } from "#ipc/wakeups.ts";
import { formatDuration } from "../shell/base/format-duration.ts";
import { dateTimeText, dayText } from "../shell/base/moment-texts.ts";

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;

const relative = new Intl.RelativeTimeFormat("en", { numeric: "auto" });

/** "in 12 minutes", "tomorrow". */
function inTime(ms: number): string {
  // Zero would read "now", so less than a second still says "in 1 second". The unit is chosen
  // before rounding: 90 seconds are past a minute, and 1.5 becomes "in 2 minutes".
  if (ms < MINUTE) return relative.format(Math.max(1, Math.round(ms / 1_000)), "second");
  if (ms < HOUR) return relative.format(Math.round(ms / MINUTE), "minute");
  return ms < DAY ? relative.format(Math.round(ms / HOUR), "hour") : relative.format(Math.round(ms / DAY), "day");
}

const dueTime = ({ nextRunAt }: WakeupView) => (nextRunAt === null ? null : Date.parse(nextRunAt));
const isRecurring = ({ recurrence }: WakeupView) => recurrence !== null;
/**
 * A falsy part vanishes together with its separator, so callers can write `recurring && …` for a
 * part that may be missing.
 */
const joined = (parts: readonly (string | null | undefined | false)[]) => parts.filter(Boolean).join(" · ");

/** The wake-ups that are due at some time, the soonest first. */
function byDueTime(wakeups: readonly WakeupView[]): { wakeup: WakeupView; due: number }[] {
  return wakeups
    .flatMap((wakeup) => {
      const due = dueTime(wakeup);
      return due === null ? [] : [{ wakeup, due }];
    })
    .sort((one, other) => one.due - other.due);
}

export type WakeupIndicator = {
  id: string;
  title: string;
  reason: string;
  detail: string;
  recurring: boolean;
  late: boolean;
  /** How many others wait. */
  more: number;
};

/** What the soonest wake-up says in one line, or null when none is due. */
export function wakeupIndicator(wakeups: readonly WakeupView[], now: number): WakeupIndicator | null {
  const [first, ...others] = byDueTime(wakeups);
  if (!first) return null;
  const { wakeup, due } = first;
  const recurring = isRecurring(wakeup);
  const left = due - now;
  const isWakeup = wakeup.kind === "wakeup";
  // A schedule may lack a recurrence; it then says "Runs in 1 minute" instead of "Next run in 1
  // minute".
  const verb = isWakeup ? "Wakes" : recurring ? "Next run" : "Runs";
  // Less than a minute late counts as just starting: 30 seconds late says "Waking now", 300
  // seconds "Was due 5m 00s ago". The title takes this text when `left` is negative.
  const past = -left < MINUTE ? (isWakeup ? "Waking now" : "Starting now") : `Was due ${formatDuration(-left)} ago`;
  // The detail numbers the coming run, hence runsDone + 1, capped at maxRuns: 10 done of 10 reads
  // "10 of 10".
  const { runsDone, maxRuns, recurrence, until } = wakeup;
  return {
    id: wakeup.id,
    title: left >= 0 ? `${verb} ${inTime(left)}` : past,
    reason: wakeup.reason,
    detail: recurring ? joined([`${Math.min(runsDone + 1, maxRuns)} of ${maxRuns}`, recurrence, untilText(until)]) : "",
    recurring,
    late: left < 0,
    more: others.length,
  };
}

export type WakeupRow = { id: string; reason: string; kindLabel: string; when: string; recurring: boolean };

/** Everything that is planned, the soonest first. */
export function wakeupRows(wakeups: readonly WakeupView[], now: number): WakeupRow[] {
  const due = byDueTime(wakeups).map(({ wakeup }) => wakeup);
  // byDueTime drops those without a time, so they are added back here in the order given.
  return [...due, ...wakeups.filter((wakeup) => dueTime(wakeup) === null)].map((wakeup) => {
    const recurring = isRecurring(wakeup);
    const schedule = wakeup.recurrence ? `Schedule · ${wakeup.recurrence}` : "Schedule";
    return {
      id: wakeup.id,
      reason: wakeup.reason,
      kindLabel: wakeup.kind === "wakeup" ? "Wake-up" : schedule,
      when: joined([
        whenText(wakeup, now),
        recurring && `${wakeup.runsDone} of ${wakeup.maxRuns} runs done`,
        recurring && untilText(wakeup.until),
      ]),
      recurring,
    };
  });
}

/** It ends then by itself, however many runs are left. */
const untilText = (until: string | null) => until && `until ${dayText(until)}`;

function whenText(wakeup: WakeupView, now: number): string | null {
  const due = dueTime(wakeup);
  if (due === null) return null;
  const time = dateTimeText(due);
  // Unlike the one line, a row has no minute of grace.
  if (due < now) return `Was due ${formatDuration(now - due)} ago (${time})`;
  return `${wakeup.kind === "wakeup" ? "Wakes" : "Runs"} ${inTime(due - now)} (${time})`;
}
