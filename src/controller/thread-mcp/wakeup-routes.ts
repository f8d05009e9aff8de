/*
 * Lets a running turn set, list and cancel the wake-up and the schedules of its own thread. A
 * request is checked against its schema, turned into a plan, and then stored under the caller's
 * thread and run. After a change to the store both callbacks are told, while a list, a refusal or
 * a cancellation that found nothing leaves them alone. Both routes go through wakeupRoute, which
 * checks the caller first and turns refusals into HTTP errors.
 */
import { threadScheduleBody, threadWakeupBody } from "#lib/mcp/tools/wakeups.ts";
import { planSchedule, planWakeup } from "#lib/thread-wakeups/plan.ts";
import { WakeupRefused } from "#lib/thread-wakeups/refused.ts";
import { scheduleSetNote, WAKEUP_SET_NOTE, wakeupView } from "#lib/thread-wakeups/texts.ts";
import type { LocalThreadWakeups } from "../storage/thread-wakeups.ts";
import type { Caller } from "./host/callers.ts";
import { assertOwnTurn } from "./host/callers.ts";
import { HttpError, parseBody } from "./host/http-error.ts";
import type { Route } from "./host/routes.ts";
import { toolRoute } from "./host/routes.ts";

const CANCELLED_BY_AGENT = "cancelled by the agent";

type WakeupRoutesOptions = {
  wakeups: LocalThreadWakeups;
  changed(threadId: string): void;
  wakeupsChanged(): void;
};

/** How a thread's agent has itself woken later, in place of waiting. */
export function wakeupRoutes({ wakeups, changed, wakeupsChanged }: WakeupRoutesOptions): Route[] {
  // Has to come after the store was changed, so that whoever looks again finds the new state.
  const tell = (threadId: string) => {
    changed(threadId);
    wakeupsChanged();
  };
  return [
    wakeupRoute("POST /api/thread-mcp/thread-wakeup", ({ run, threadId }, body) => {
      const request = parseBody(threadWakeupBody, body);
      // One moment serves for the plan and for the view, so a delay of 600 seconds reads back as
      // inSeconds 600 and not slightly less.
      const now = new Date();
      if (request.action === "cancel") {
        const cancelled = wakeups.cancelWakeup(threadId, CANCELLED_BY_AGENT);
        if (!cancelled) return { status: "none", message: "This thread has no pending wake-up." };
        tell(threadId);
        return { status: "ok", cancelled: wakeupView(cancelled, now) };
      }
      // A thread has at most one pending wake-up. An earlier one is replaced, and its reason goes
      // into the answer so that the agent notices; otherwise the field is left out.
      const { wakeup, replaced } = wakeups.setWakeup(threadId, run.id, planWakeup(request, now));
      tell(threadId);
      return {
        status: "ok",
        wakeup: wakeupView(wakeup, now),
        ...(replaced && { replaced: replaced.reason }),
        note: WAKEUP_SET_NOTE,
      };
    }),
    wakeupRoute("POST /api/thread-mcp/thread-schedule", ({ run, threadId }, body) => {
      const request = parseBody(threadScheduleBody, body);
      const now = new Date();
      if (request.action === "list")
        return { status: "ok", pending: wakeups.pending(threadId).map((wakeup) => wakeupView(wakeup, now)) };
      if (request.action === "cancel") {
        // The id may be that of a schedule or of the wake-up. The threadId goes along so that an
        // id from another thread finds nothing.
        const cancelled = wakeups.cancel(request.id!, { threadId, reason: CANCELLED_BY_AGENT });
        if (!cancelled)
          return {
            status: "none",
            message: "No pending schedule or wake-up on this thread has that id (action=list shows them).",
          };
        tell(threadId);
        return { status: "ok", cancelled: wakeupView(cancelled, now) };
      }
      // A bad cron expression or one schedule too many throws here, so tell isn't reached for a
      // schedule that wasn't made.
      const schedule = wakeups.createSchedule(threadId, run.id, planSchedule(request, now));
      tell(threadId);
      return { status: "ok", schedule: wakeupView(schedule, now), note: scheduleSetNote(schedule) };
    }),
  ];
}

/**
 * Wraps a handler for both routes. The handler must answer synchronously: a promise that rejects
 * later would get past the try below, and its refusal would not be translated.
 */
function wakeupRoute(key: string, answer: (caller: Caller, body: unknown) => object): Route {
  return toolRoute(key, (caller, body) => {
    // Runs before the body is parsed, so a caller whose turn has ended gets this message even for
    // a malformed request.
    assertOwnTurn(caller, "Only the thread's own running turn may set or cancel its wake-ups and schedules.");
    try {
      return answer(caller, body);
    } catch (error) {
      // A refusal keeps its own status and message, such as 409 for a sixth schedule. Other errors
      // pass unchanged, among them those of parseBody.
      throw error instanceof WakeupRefused ? new HttpError(error.status, error.message) : error;
    }
  });
}
