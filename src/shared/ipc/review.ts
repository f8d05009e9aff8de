import { z } from "zod";
import { uuidSchema } from "#shared/ids.ts";
import { modelSpeedSchema, reasoningLevelSchema } from "#shared/product/model-effort.ts";
import { operation } from "./envelope.ts";

/** How many reviewers a review offers, and takes. */
export const REVIEWERS_MAX = 20;
/** More than a panel of reviewers writes down. */
const FINDINGS_MAX = 1_000;

const reviewerKey = z.string().regex(/^review_[a-z_]{1,60}$/);

/** A view from which a review can look at the changes. */
export const reviewerOptionSchema = z.strictObject({
  key: reviewerKey,
  label: z.string().max(100),
  description: z.string().max(500),
  recommended: z.boolean(),
});
export type ReviewerOption = z.infer<typeof reviewerOptionSchema>;

/** The model that the person wants for their reviews. */
export const reviewModelChoiceSchema = z.strictObject({
  engineId: z.string().min(1).max(300),
  reasoningLevel: reasoningLevelSchema.optional(),
  speed: modelSpeedSchema.optional(),
});
export type ReviewModelChoice = z.infer<typeof reviewModelChoiceSchema>;

/** Whether a review of the thread can start, and with what. */
export const reviewStepSchema = z.strictObject({
  /** A run of the thread waits or runs. */
  busy: z.boolean(),
  /** The latest run was reviewed, and nothing was found. */
  reviewed: z.boolean(),
  /** The run of the review that is under way. */
  running: uuidSchema.nullable(),
  /** The model of a review for which none is chosen. */
  engine: z
    .strictObject({
      engineId: z.string().max(300),
      model: z.string().max(300),
      source: z.enum(["thread-setting", "reviewed-run"]),
    })
    .nullable(),
  reviewerModel: reviewModelChoiceSchema.nullable(),
  /** Why no review can start now, or null when one can. */
  unavailable: z.string().max(1_000).nullable(),
  /** The thread's agent repairs by itself what a review finds; else the person chooses. */
  fixesByItself: z.boolean(),
  reviewers: z.array(reviewerOptionSchema).max(REVIEWERS_MAX),
});
export type ReviewStep = z.infer<typeof reviewStepSchema>;

const thread = z.strictObject({ threadId: uuidSchema });
/** One choice for all threads; null for none. */
const modelChoice = z.strictObject({ reviewerModel: reviewModelChoiceSchema.nullable() });

export const review = {
  "review.nextStep": operation(thread, reviewStepSchema),
  "review.run": operation(
    thread.extend({
      reviewerKeys: z.array(reviewerKey).min(1).max(REVIEWERS_MAX),
      /** For this review alone. */
      reviewerModel: reviewModelChoiceSchema.optional(),
    }),
    z.strictObject({ stageRunId: uuidSchema }),
  ),
  /** Has the thread's agent repair these findings, by their places in the review's list. A review has one fix. */
  "review.fix": operation(
    thread.extend({
      stageRunId: uuidSchema,
      findings: z.array(z.int().min(0)).min(1).max(FINDINGS_MAX),
    }),
    z.strictObject({ runId: uuidSchema }),
  ),
  "review.setModel": operation(modelChoice, modelChoice),
};
