import { z } from "zod";

const tokenCount = z.int().min(0).optional();
const writeId = z.string().min(1).max(512).optional();

/** One call of a model, told again with a higher revision as it goes on. */
export const modelCallSchema = z.looseObject({
  callId: z.string().min(1).max(512),
  revision: z.int().min(0).optional(),
  status: z.enum(["started", "partial", "complete", "incomplete", "running", "failed"]).optional(),
  tokens: z
    .strictObject({
      inputTokens: tokenCount,
      outputTokens: tokenCount,
      cacheRead: tokenCount,
      cacheCreate: tokenCount,
    })
    .optional(),
});
export type ModelCall = z.infer<typeof modelCallSchema>;

/** What is written into the usage ledger. With a write id it counts once, however often it is written. */
export const usageWriteSchema = z.discriminatedUnion("kind", [
  z.object({ kind: z.literal("modelCall"), writeId, payload: modelCallSchema }),
  z.object({ kind: z.literal("direct"), writeId, payload: z.record(z.string(), z.unknown()) }),
]);
export type UsageWrite = z.infer<typeof usageWriteSchema>;
