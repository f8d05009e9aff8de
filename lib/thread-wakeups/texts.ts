/*
 * Words everything that agents read about wake-ups: the answer when a schedule or wake-up is set,
 * the view of an existing one, and the note that opens the run it starts. clock, formatDelay and
 * recurrenceText supply the small pieces, so that times and intervals read alike in all of these
 * texts. The functions take the stored Wakeup, and where needed the current time or the Fire, and
 * change nothing.
 */
import {
  SCHEDULE_NOTE_HEAD,
  WAKEUP_NOTE_CLOSING,
  WAKEUP_NOTE_HEAD,
  WAKEUP_NOTE_REASON,
} from "#shared/wakeups/wakeup-notice.ts";
import type { Fire } from "./fire.ts";
import { endReason } from "./fire.ts";
import type { Recurrence, Wakeup } from "./wakeup.ts";

/**
 * The promise that a person's prompt cancels it is kept by fireDecision, which drops the kind
 * "wakeup" as superseded in that case.
 */
export const WAKEUP_SET_NOTE =
  "Set. End your turn now: tell the person what you are waiting for and when you will look again. Nothing runs or is billed until then; at that time this thread gets a new turn with a note carrying your reason. A prompt from the person before then cancels this wake-up. Do not also sleep or poll for the same thing.";
/**
 * Makes no mention of a prompt from the person, because fireDecision does not drop a schedule for
 * that.
 */
const SCHEDULE_SET_NOTE =
  "Scheduled. Each run is a new turn in this thread with a note naming this schedule. Tell the person what will run and when. When its purpose is met, cancel it with thread_schedule action=cancel and this id.";

/** What the agent hears of a schedule that it has set. Nobody expects one to end by itself. */
export function scheduleSetNote({ expiresAt, maxOccurrences, recurrence }: Wakeup): string {
  // A schedule without a recurrence runs once, so there is no later end to announce.
  if (!recurrence) return SCHEDULE_SET_NOTE;
  const end = `${expiresAt ? `at ${clock(expiresAt)} or ` : ""}after ${maxOccurrences} runs`;
  return `${SCHEDULE_SET_NOTE} It ends by itself ${end}: tell the person that, too.`;
}

/** An instant to the second, in UTC. */
export function clock(instant: string | Date): string {
  // The sample text serves as a measure: 19 characters reach to the seconds. Fractions are cut,
  // not rounded, so 12:00:00.999 reads 12:00:00Z.
  return `${new Date(instant).toISOString().slice(0, "2026-05-04T14:32:00".length)}Z`;
}

/**
 * Gives a rough length in the largest fitting unit. Rounding is done before the unit is chosen, so
 * 59.6 seconds become 60 and read "1m", and 90 seconds read "2m". A time already past gives "0s".
 */
export function formatDelay(ms: number): string {
  const seconds = Math.max(0, Math.round(ms / 1_000));
  if (seconds < 60) return `${seconds}s`;
  const minutes = Math.round(seconds / 60);
  if (minutes < 60) return `${minutes}m`;
  const hours = Math.floor(minutes / 60);
  // Hours are kept up to 47h 59m. From 48 hours on the text is in whole days: 48 hours read "2d",
  // and 60 hours round up to "3d".
  if (hours >= 48) return `${Math.round(hours / 24)}d`;
  return minutes % 60 > 0 ? `${hours}h ${minutes % 60}m` : `${hours}h`;
}

export function recurrenceText(recurrence: Recurrence): string {
  if (recurrence.kind === "interval") return `every ${formatDelay(recurrence.seconds * 1_000)}`;
  return `on cron "${recurrence.expression}" (${recurrence.timezone})`;
}

/** What it is, when it is due, and why, in one line. */
export function describeWakeup(wakeup: Wakeup, now: Date): string {
  const { kind, maxOccurrences, nextFireAt, occurrences, reason, recurrence } = wakeup;
  const label = kind === "wakeup" ? "wake-up" : "schedule";
  // occurrences counts the runs already made, so the run described is one further: 0 done reads
  // "run 1 of at most 10".
  const repeated = recurrence
    ? ` ${recurrenceText(recurrence)}, run ${occurrences + 1} of at most ${maxOccurrences}`
    : "";
  // nextFireAt is null once the wake-up has ended. Otherwise the line reads like "schedule every
  // 5m, run 1 of at most 10 in 5m (2026-05-04T12:05:00Z): Look at the sales".
  const when = nextFireAt
    ? `in ${formatDelay(Date.parse(nextFireAt) - now.getTime())} (${clock(nextFireAt)})`
    : "ended";
  return `${label}${repeated} ${when}: ${reason}`;
}

/** A wake-up as agents see it. */
export function wakeupView(wakeup: Wakeup, now: Date) {
  const { expiresAt, id, kind, maxOccurrences, nextFireAt, occurrences, prompt, reason, recurrence, state } = wakeup;
  // Stays null for one that has ended, and is 0 when overdue. It rounds down, whereas the summary
  // rounds: with 59.6 seconds left this is 59 and the summary says "in 1m".
  const secondsLeft = nextFireAt && Math.max(0, Math.floor((Date.parse(nextFireAt) - now.getTime()) / 1_000));
  // Spreading false or null adds nothing, so the optional keys are absent rather than empty.
  // nextRunAt and inSeconds are there in any case, as null after the end.
  return {
    id,
    kind,
    reason,
    ...(prompt !== null && { prompt }),
    state,
    nextRunAt: nextFireAt && clock(nextFireAt),
    inSeconds: secondsLeft,
    ...(recurrence && {
      recurrence: recurrenceText(recurrence),
      runsDone: occurrences,
      maxRuns: maxOccurrences,
    }),
    ...(expiresAt && { until: clock(expiresAt) }),
    summary: describeWakeup(wakeup, now),
  };
}

/** The prompt of the run that it starts. `parseWakeupNotice` reads it again. */
export function wakeupNote(wakeup: Wakeup, { scheduledFor, firedAt, late, nextFireAt }: Fire): string {
  // The wake-up must be passed as it was before this fire was counted: the run number here and the
  // limit in endReason both add 1 to occurrences. With 9 done of 10, this is run 10, and the last.
  const { id, kind, maxOccurrences, occurrences, prompt, reason, recurrence } = wakeup;
  const lines = [
    kind === "wakeup" ? WAKEUP_NOTE_HEAD : SCHEDULE_NOTE_HEAD,
    `${WAKEUP_NOTE_REASON[kind]}${reason}`,
    `Due ${clock(scheduledFor)}; it is now ${clock(firedAt)}.`,
  ];
  if (late) {
    const delay = formatDelay(firedAt.getTime() - Date.parse(scheduledFor));
    lines.push(
      `This is late by ${delay}: the machine was asleep, or Tarn or Docker was not running at the time. Check the current state before acting on anything time-sensitive.`,
    );
  }
  if (prompt) lines.push("", prompt);
  // Whether another run follows is taken from the Fire, not from the wake-up's own nextFireAt.
  // Without one, endReason tells the run limit from the end date.
  if (recurrence)
    lines.push(
      "",
      nextFireAt
        ? `This is run ${occurrences + 1} of at most ${maxOccurrences} (schedule ${id}); the next is due ${clock(nextFireAt)}. When its purpose is met, cancel it with thread_schedule action=cancel id=${id}.`
        : `This is the schedule's last run (it ${endReason(wakeup)}).`,
    );
  lines.push(
    "",
    `${WAKEUP_NOTE_CLOSING} If nothing needs doing yet, say so in a sentence; set another wake-up only if you still need to wait.`,
  );
  return lines.join("\n");
}
