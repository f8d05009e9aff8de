/*
 * Lists a thread's pending wakeups and cancels one by its id, turning stored wakeups into the
 * texts that the window shows.
 */
import type { WakeupView } from "#ipc/wakeups.ts";
import { clock, describeWakeup, recurrenceText } from "#lib/thread-wakeups/texts.ts";
import type { Wakeup } from "#lib/thread-wakeups/wakeup.ts";
import { forWindow } from "./entry.ts";

export const wakeupOperations = {
  wakeupsList: forWindow("wakeups.list", ({ controller }, { threadId }) => {
    // One moment for the whole list, so that its summaries agree with each other.
    const now = new Date();
    return { wakeups: controller.wakeups.pending(threadId).map((wakeup) => windowView(wakeup, now)) };
  }),
  wakeupsCancel: forWindow("wakeups.cancel", (execution, { id }) => {
    const cancelled = execution.controller.wakeups.cancel(id, { reason: "cancelled by the person" });
    // Null means that nothing was cancelled; then no end is announced and the reply says false.
    if (cancelled) execution.wakeupEnded(cancelled.threadId);
    return { cancelled: cancelled !== null };
  }),
};

function windowView(wakeup: Wakeup, now: Date): WakeupView {
  const { expiresAt, id, kind, maxOccurrences, nextFireAt, occurrences, prompt, reason, recurrence, threadId } = wakeup;
  // `&&` formats only what is there: without a next time, a recurrence or an end, the empty value
  // goes through as it is.
  return {
    id,
    threadId,
    kind,
    reason,
    prompt,
    nextRunAt: nextFireAt && clock(nextFireAt),
    recurrence: recurrence && recurrenceText(recurrence),
    runsDone: occurrences,
    maxRuns: maxOccurrences,
    until: expiresAt && clock(expiresAt),
    summary: describeWakeup(wakeup, now),
  };
}
