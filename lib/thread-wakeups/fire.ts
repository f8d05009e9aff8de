import { nextCronFire } from "./cron.ts";
import type { Wakeup, WakeupState } from "./wakeup.ts";

const LATE_AFTER_MS = 120_000;

/** One time at which a wake-up starts a run. */
export type Fire = {
  scheduledFor: string;
  firedAt: Date;
  late: boolean;
  /** Null when it is the last. */
  nextFireAt: string | null;
};

type FireDecision =
  | { kind: "fire"; late: boolean }
  | { kind: "drop"; state: Extract<WakeupState, "cancelled" | "superseded">; reason: string };

type Circumstances = {
  now: Date;
  threadGone: boolean;
  personPromptedSince: boolean;
};

/** Whether what is due is still wanted. */
export function fireDecision(
  { kind, nextFireAt }: Pick<Wakeup, "kind" | "nextFireAt">,
  { now, threadGone, personPromptedSince }: Circumstances,
): FireDecision {
  if (threadGone) return { kind: "drop", state: "cancelled", reason: "the thread was archived or deleted" };
  if (kind === "wakeup" && personPromptedSince)
    return { kind: "drop", state: "superseded", reason: "the person prompted before it was due" };
  const late = nextFireAt !== null && now.getTime() - Date.parse(nextFireAt) > LATE_AFTER_MS;
  return { kind: "fire", late };
}

/** When a wake-up fires after this time. What nobody was awake for is not made up. */
export function nextOccurrence(wakeup: Wakeup, scheduledFor: string, firedAt: Date): string | null {
  const { expiresAt, recurrence } = wakeup;
  if (!recurrence || isLastByCount(wakeup)) return null;
  const due = Date.parse(scheduledFor);
  let next: Date | null;
  if (recurrence.kind === "cron") next = nextCronFire(recurrence, new Date(Math.max(firedAt.getTime(), due)));
  else {
    const step = recurrence.seconds * 1_000;
    const missed = Math.max(0, Math.floor((firedAt.getTime() - due) / step));
    next = new Date(due + (missed + 1) * step);
  }
  const isOver = !next || (expiresAt !== null && next.getTime() > Date.parse(expiresAt));
  return isOver ? null : next!.toISOString();
}

/** Why the fire that is now due is the last. */
export function endReason(wakeup: Wakeup): string {
  const { kind, maxOccurrences, recurrence } = wakeup;
  if (!recurrence) return kind === "wakeup" ? "woke the thread" : "ran at its time";
  return isLastByCount(wakeup) ? `reached its limit of ${maxOccurrences} runs` : "reached its end date";
}

const isLastByCount = ({ maxOccurrences, occurrences }: Wakeup) => occurrences + 1 >= maxOccurrences;
