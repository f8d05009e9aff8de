import { z } from "zod";

/** A tool as its server described it when it was last asked. What it says of its own harmlessness is only shown. */
export const cachedToolSchema = z.object({
  name: z.string(),
  description: z.string().optional(),
  inputSchema: z.looseObject({}),
  annotations: z.looseObject({}).optional(),
});
export type CachedTool = z.infer<typeof cachedToolSchema>;
