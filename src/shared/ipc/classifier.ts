import { z } from "zod";
import { operation } from "./envelope.ts";
import { localModelOptionSchema, MODEL_OPTIONS_MAX, modelAvailabilitySchema, providerIdSchema } from "./provider.ts";

const { value: engineIdSchema, modelId, groupLabel } = localModelOptionSchema.shape;
const [ready, loading, unavailable] = modelAvailabilitySchema.options;

const model = {
  engineId: engineIdSchema,
  provider: providerIdSchema,
  modelId,
  /** An engine id stands in for the name of a model that its provider no longer lists. */
  label: z.string().max(300),
};

/** The model that classifies prompts and answers on this machine, and those that the person can pick for it now. */
export const classifierStatusSchema = z.strictObject({
  selection: z
    .strictObject({
      ...model,
      reasoningLevel: z.enum(["low", "auto"]),
      /** The application pre-selects a model until the person picks one. */
      selectedBy: z.enum(["default", "person"]),
    })
    .nullable(),
  availability: z.discriminatedUnion("state", [ready, loading.required(), unavailable]),
  options: z
    .array(z.strictObject({ ...model, groupLabel, recommended: z.boolean() }))
    .max(MODEL_OPTIONS_MAX * providerIdSchema.options.length),
});
export type ClassifierStatus = z.infer<typeof classifierStatusSchema>;

export const classifier = {
  /** With `check`, every provider is asked again before the answer. */
  "classifier.status": operation(z.strictObject({ check: z.boolean() }), classifierStatusSchema),
  "classifier.select": operation(z.strictObject({ engineId: engineIdSchema }), classifierStatusSchema),
};
