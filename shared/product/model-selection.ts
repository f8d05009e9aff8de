import { z } from "zod";
import { modelSpeedSchema, reasoningLevelSchema } from "./model-effort.ts";

const effort = { reasoningLevel: reasoningLevelSchema.optional(), speed: modelSpeedSchema.optional() };

/** One chosen engine and model. */
export const manualModelSelectionSchema = z.object({ kind: z.literal("model"), engineId: z.string(), ...effort });
export type ManualModelSelection = z.infer<typeof manualModelSelectionSchema>;

/** How the model of the next run is picked: by the product, by the person, or from a named pool. */
export const modelSelectionSchema = z.discriminatedUnion("kind", [
  z.object({ kind: z.literal("auto"), ...effort }),
  manualModelSelectionSchema,
  z.object({ kind: z.literal("pool"), poolSlug: z.string(), ...effort }),
]);
export type ModelSelection = z.infer<typeof modelSelectionSchema>;
