/*
 * Turns a notice about usage limits into at most one run event. A limit that Codex names as
 * reached, or a window at 100 % or more, gives a "rate-limit" event with the time to retry; a
 * busiest window at 80 % or more gives a "status" event; anything less gives nothing. The last
 * status note is kept in the turn's state, so a repeat with the same rounded percentage stays
 * silent.
 */
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import { type Fields, fieldsOf, filledTextOf, numberOf } from "../loose-json.ts";
import { resetInstant } from "../reset-instant.ts";
import type { CodexTranslateState } from "./translate-state.ts";

const NEARLY_REACHED_PERCENT = 80;

/** What a notice about the plan's limits means for the turn: that it must wait, that it soon must, or nothing. */
export function translateRateLimits(limits: Fields, state: CodexTranslateState, now: number): TarnEvent[] {
  const windows = [limits["primary"], limits["secondary"]].flatMap((window) => {
    const { usedPercent, resetsAt } = fieldsOf(window);
    const used = numberOf(usedPercent);
    return used === undefined ? [] : [{ used, resetsAt: numberOf(resetsAt) }];
  });
  const busiest = windows.toSorted((a, b) => b.used - a.used)[0];
  const spent = windows.filter(({ used }) => used >= 100);
  const reached = filledTextOf(limits["rateLimitReachedType"]);
  if (reached || spent.length > 0) {
    // All spent windows must reset before work goes on, so the latest reset counts. If only a
    // reached type came, the busiest window stands in; with no window the list is empty and
    // `lastReset` is 0.
    const blocking = spent.length > 0 ? spent : windows.filter((window) => window === busiest);
    const lastReset = Math.max(0, ...blocking.map(({ resetsAt = 0 }) => resetsAt));
    const message = reached?.replaceAll("_", " ") ?? "Codex subscription usage limit reached";
    return [{ kind: "rate-limit", data: { retryAt: resetInstant(lastReset, now), attempt: 1, message } }];
  }
  if (!busiest || busiest.used < NEARLY_REACHED_PERCENT) return [];
  const note = `${Math.round(busiest.used)}% used`;
  if (state.limitNotice === note) return [];
  state.limitNotice = note;
  return [{ kind: "status", data: { label: "Codex usage limit is nearly reached", note } }];
}
