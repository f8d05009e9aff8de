import { z } from "zod";

/** What a window learns about the health of the controller process. */
export const controllerStatusSchema = z.strictObject({
  state: z.enum(["starting", "connected", "recovering", "disconnected"]),
  /** How many controller processes were started so far. */
  generation: z.int().min(0),
  /** Restarts used from the current budget. */
  attempt: z.int().min(0),
  canRetry: z.boolean(),
  /** Why the last start failed, as a sentence for the person; absent once a controller runs. */
  problem: z.string().optional(),
});
export type ControllerStatus = z.infer<typeof controllerStatusSchema>;

/** Posted by the controller while it opens, so that main allows a migration its time. */
export const controllerStartupMessageSchema = z.strictObject({ startup: z.enum(["migration", "starting"]) });
export type ControllerStartup = z.infer<typeof controllerStartupMessageSchema>["startup"];

/** Posted by a controller that could not open, right before it ends. */
export const controllerStartupFailureSchema = z.strictObject({
  startupFailed: z.string(),
  /** Another start would fail in the same way. */
  isLasting: z.literal(true).optional(),
});
export type ControllerStartupFailure = z.infer<typeof controllerStartupFailureSchema>;
