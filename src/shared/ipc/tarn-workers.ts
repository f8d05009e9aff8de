import { z } from "zod";
import { uuidSchema } from "#shared/ids.ts";
import { operation } from "./envelope.ts";
import { tarnScopeSchema } from "./tarn.ts";

const worker = tarnScopeSchema.extend({ threadId: uuidSchema });

export const tarnWorkerReadSchema = worker.extend({ maxChars: z.int().min(1_000).max(80_000).default(30_000) });
export type TarnWorkerRead = z.infer<typeof tarnWorkerReadSchema>;

export const tarnWorkerReviewSchema = worker.extend({
  /** The run that the person read; a newer one refuses the review. */
  expectedLatestRunId: uuidSchema,
  action: z.enum(["resolve", "dismiss"]),
  reason: z.string().trim().min(1).max(1_000),
});
export type TarnWorkerReview = z.infer<typeof tarnWorkerReviewSchema>;

export const tarnWorkerResultSchema = z.strictObject({
  latestRunId: uuidSchema.nullable(),
  /** The worker's conversation, as much of it as was asked for. */
  text: z.string(),
  truncated: z.boolean(),
  /** Leads to the worker's thread. */
  link: z.string(),
  latestRun: z
    .strictObject({
      id: uuidSchema,
      status: z.string(),
      mode: z.string().nullable(),
      finalMessage: z.string().optional(),
      error: z.string().nullable(),
      prompt: z.string(),
    })
    .nullable(),
  /** What the worker was commissioned to reach. */
  contract: z
    .strictObject({
      state: z.string(),
      budgetUsd: z.number().nullable(),
      criteria: z.array(z.strictObject({ text: z.string(), status: z.string(), evidence: z.unknown() })),
    })
    .nullable(),
});
export type TarnWorkerResult = z.infer<typeof tarnWorkerResultSchema>;

export const tarnWorkers = {
  "tarn.worker.read": operation(tarnWorkerReadSchema, tarnWorkerResultSchema),
  "tarn.worker.review": operation(
    tarnWorkerReviewSchema,
    z.strictObject({ threadId: uuidSchema, state: z.enum(["resolved", "dismissed"]), latestRunId: uuidSchema }),
  ),
};
