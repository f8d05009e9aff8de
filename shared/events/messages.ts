import { z } from "zod";
import { countSchema } from "../amounts.ts";

/** A piece of the answer or of the reasoning. One with a `partId` seen before replaces that part's text. */
export const messagePartSchema = z.discriminatedUnion("type", [
  z.object({
    type: z.literal("text"),
    text: z.string(),
    /** The part's stream has ended. */
    final: z.boolean().optional(),
    /** How the part is to be presented, whether it has ended or not. */
    phase: z.enum(["commentary", "final_answer"]).optional(),
    partId: z.string().optional(),
    durationMs: countSchema.optional(),
  }),
  z.object({
    type: z.literal("reasoning"),
    text: z.string(),
    final: z.boolean().optional(),
    partId: z.string().optional(),
    durationMs: countSchema.optional(),
  }),
]);
export type MessagePart = z.infer<typeof messagePartSchema>;

export const messagePartDeltaSchema = z.object({ partId: z.string(), delta: z.string() });

/** Takes back what was delivered, when a provider silently tried a refused answer again on another model. */
export const transcriptRetractionSchema = z.object({
  partIds: z.array(z.string()),
  toolIds: z.array(z.string()),
  reason: z.string().optional(),
});

export const personSchema = z.object({
  userId: z.string(),
  name: z.string().nullable(),
  email: z.string().nullable(),
  avatarUrl: z.string().nullable(),
});

/** A prompt that reached the model in the middle of the run. It is also that prompt's delivery receipt. */
export const injectedPromptSchema = z.object({
  /** The run under which the person submitted the prompt. */
  runId: z.string(),
  text: z.string(),
  ts: z.int(),
  author: personSchema.optional(),
});
export type InjectedPrompt = z.infer<typeof injectedPromptSchema>;

/** Findings of a review that were given to the model within its turn. */
export const reviewGuidanceSchema = z.object({
  id: z.string(),
  /** The prompt that the model received. */
  text: z.string(),
  ts: countSchema,
  pass: z.int().min(1),
  maxLoops: z.int().min(1),
});
export type ReviewGuidance = z.infer<typeof reviewGuidanceSchema>;

/** A note that the advisor gave; it reaches the model at its next step. */
export const advisorNoteSchema = z.object({
  severity: z.enum(["nit", "concern", "blocker"]),
  text: z.string(),
  ts: countSchema,
  provider: z.string().optional(),
  model: z.string().optional(),
});
export type AdvisorNote = z.infer<typeof advisorNoteSchema>;

/** The thread asked for an advisor, and the run went on without one. */
export const advisorUnavailableSchema = z.object({
  /** For programs, such as "turn-failed:3"; the window makes a sentence of it. */
  reason: z.string(),
  ts: countSchema,
  engineId: z.string().optional(),
});
export type AdvisorUnavailable = z.infer<typeof advisorUnavailableSchema>;
