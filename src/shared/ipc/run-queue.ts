import { z } from "zod";
import { uuidSchema } from "#shared/ids.ts";
import { noRequest, operation } from "./envelope.ts";

export const runQueueItemSchema = z.strictObject({
  id: uuidSchema,
  threadId: uuidSchema,
  /** What holds the slot or waits, such as "Run" or the name of a stage. */
  label: z.string(),
  /** The thread's title. */
  title: z.string(),
});
export type RunQueueItem = z.infer<typeof runQueueItemSchema>;

export const runQueueStatusSchema = z.strictObject({
  /** The runs that hold a run slot. */
  active: z.array(runQueueItemSchema),
  waiting: z.array(runQueueItemSchema),
});
export type RunQueueStatus = z.infer<typeof runQueueStatusSchema>;

export const runQueue = { "runQueue.status": operation(noRequest, runQueueStatusSchema) };
