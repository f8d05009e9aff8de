import { z } from "zod";
import { operationNames } from "./controller-operations.ts";
import { acceptanceSchema } from "./envelope.ts";

/** What main asks of the controller process. The id comes back with the reply and is never used twice. */
export const workerMessage = z.strictObject({
  id: z.int().min(0),
  request: z.discriminatedUnion("type", [
    z.strictObject({ type: z.literal("close") }),
    z.strictObject({
      type: z.literal("operation"),
      operation: z.enum(operationNames),
      input: z.unknown().optional(),
    }),
  ]),
});
export type WorkerMessage = z.infer<typeof workerMessage>;

/** Posted once, when the controller takes requests. */
export const readyMessage = z.object({ ready: z.literal(true) });

/** The controller's answer to one worker message, as main reads it. */
export const workerReply = z.object({
  id: z.int().min(0),
  reply: z.discriminatedUnion("ok", [
    z.object({ ok: z.literal(true), value: z.unknown().optional() }),
    z.object({
      ok: z.literal(false),
      error: z.string(),
      acceptance: acceptanceSchema.optional(),
      /** This build does not offer the operation, or a service that it needs. */
      unavailable: z.literal(true).optional(),
    }),
  ]),
});
export type ControllerReply = z.infer<typeof workerReply>["reply"];
