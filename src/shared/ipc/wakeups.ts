import { z } from "zod";
import { uuidSchema } from "#shared/ids.ts";
import { operation } from "./envelope.ts";

/** A single wake-up, or a schedule of runs, that an agent set on its thread. Instants are ISO-8601 in UTC. */
export const wakeupViewSchema = z.strictObject({
  id: uuidSchema,
  threadId: uuidSchema,
  kind: z.enum(["wakeup", "schedule"]),
  reason: z.string(),
  prompt: z.string().nullable(),
  nextRunAt: z.string().nullable(),
  /** A schedule's rule in words. */
  recurrence: z.string().nullable(),
  runsDone: z.int(),
  maxRuns: z.int(),
  until: z.string().nullable(),
  /** One line for the person: what it is, when it is due, and why. */
  summary: z.string(),
});
export type WakeupView = z.infer<typeof wakeupViewSchema>;

export const wakeups = {
  "wakeups.list": operation(
    z.strictObject({ threadId: uuidSchema.optional() }),
    z.strictObject({ wakeups: z.array(wakeupViewSchema) }),
  ),
  "wakeups.cancel": operation(z.strictObject({ id: uuidSchema }), z.strictObject({ cancelled: z.boolean() })),
};
