/*
 * Defines two tools that start turns of a thread later: one after a single delay, the other at a
 * set time or on a recurrence. Each takes its actions through one flat object in which most fields
 * are optional. Which of them are needed depends on `action`, and a refinement on the whole object
 * decides that. Its messages carry the path of the field and say what to give.
 */
import { z } from "zod";
import { uuidSchema } from "#shared/ids.ts";
import type { ThreadTool } from "./tool.ts";

/** Without it "every morning at nine" would come hours away from the person's morning. */
const { timeZone } = new Intl.DateTimeFormat().resolvedOptions();

const reason = z.string().trim().min(1).max(300);

/**
 * `coerce` takes "90" for 90. It turns null into 0, which the lower bound of 60 refuses. The upper
 * bound, 86,400 seconds, is a day.
 */
export const threadWakeupBody = z
  .object({
    action: z.enum(["set", "cancel"]).default("set"),
    delaySeconds: z.coerce.number().int().min(60).max(86_400).optional(),
    reason: reason.optional().describe("What you wait for. The person sees it, and you get it back when you wake."),
  })
  .superRefine(({ action, delaySeconds, reason }, context) => {
    if (action !== "set") return;
    // Adds an issue without throwing, so a call that lacks both fields hears of both at once.
    const tell = (field: string, message: string) => context.addIssue({ code: "custom", path: [field], message });
    if (delaySeconds === undefined) tell("delaySeconds", "Give delaySeconds, 60 to 86400.");
    if (reason === undefined)
      tell("reason", "Say what you are waiting for (it is shown to the person and given back to you when you wake).");
  });

/**
 * The shape alone would let month 13 through, which `Date.parse` turns down; `Date.parse` alone
 * would take forms other than ISO. The zone is a named group because the transform looks for it:
 * "2026-05-04T09:00" gets a "Z", "2026-05-04T09:00+02:00" stays as it is.
 */
const ISO_TIME = /^\d{4}-\d\d-\d\dT\d\d:\d\d(:\d\d(\.\d+)?)?(?<zone>Z|[+-]\d\d:\d\d)?$/;
/** Agents are shown times in UTC, so that is what one without an offset means. */
const instant = z
  .string()
  .trim()
  .min(1)
  .max(64)
  .refine(
    (text) => ISO_TIME.test(text) && !Number.isNaN(Date.parse(text)),
    "Give an ISO 8601 date and time, with its offset (2026-05-04T09:00:00+02:00).",
  )
  .transform((text) => (ISO_TIME.exec(text)?.groups?.["zone"] ? text : `${text}Z`));

/**
 * The longest `everyMinutes`, 43,200, is 30 days.
 */
export const threadScheduleBody = z
  .object({
    action: z.enum(["create", "list", "cancel"]),
    id: uuidSchema.optional(),
    reason: reason.optional(),
    prompt: z.string().trim().min(1).max(4_000).optional().describe("What each run is to do."),
    at: instant.optional().describe("One time, or the first one with everyMinutes."),
    everyMinutes: z.coerce.number().int().min(5).max(43_200).optional(),
    cron: z.string().trim().min(1).max(120).optional().describe("Five fields: minute hour day month weekday."),
    timezone: z.string().trim().min(1).max(120).optional().describe("Of the cron expression; UTC without one."),
    maxRuns: z.coerce.number().int().min(1).max(50).optional().describe("10 when left out."),
    until: instant.optional().describe("When the repetition ends: a week from now when left out, in 30 days at most."),
  })
  .superRefine(({ action, id, reason, at, everyMinutes, cron }, context) => {
    const tell = (field: string, message: string) => context.addIssue({ code: "custom", path: [field], message });
    if (action === "cancel" && !id) tell("id", "Give the id of the schedule to cancel (action=list shows them).");
    // Listing needs no other field, and cancelling needs just the id; the checks below are for
    // creating.
    if (action !== "create") return;
    if (!reason) tell("reason", "Give a short reason (shown to the person and in each run's note).");
    // At least one source of times is needed. `at` may stand alone, or give the first run of
    // `everyMinutes`.
    if (!at && !everyMinutes && !cron) tell("at", "Give at (one time), everyMinutes or cron (a recurrence).");
    // This check and the next can both strike: a call with `at`, `everyMinutes` and `cron` gets
    // one issue for `cron` and one for `at`.
    if (everyMinutes && cron) tell("cron", "Give everyMinutes or cron, not both.");
    if (at && cron) tell("at", "A cron expression sets its own times; leave out at.");
  });

export const wakeupTools = {
  thread_wakeup: {
    description:
      "Starts a new turn of this thread after a delay of a minute to a day. End your turn after it instead of waiting or polling. It is for what happens elsewhere, such as checks, a deployment or a person: your own commands end with your turn, and your apps soon sleep.",
    input: threadWakeupBody,
    route: "POST /api/thread-mcp/thread-wakeup",
    changes: "records",
  },
  thread_schedule: {
    description: `Runs this thread later, once or again and again. Only for what the person asked to have repeated or done later. The times that the person names are in ${timeZone}. It also lists and cancels what is set.`,
    input: threadScheduleBody,
    route: "POST /api/thread-mcp/thread-schedule",
    changes: "records",
  },
} satisfies Record<string, ThreadTool>;
