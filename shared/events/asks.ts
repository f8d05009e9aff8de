import { z } from "zod";
import { goalCriteriaTextsSchema } from "../goals/criteria.ts";
import { validateSecretName } from "../product/secret-name.ts";

/** The run waits until the person allows or forbids a tool. */
export const permissionAskSchema = z.object({
  /** Names the ask in its answer. */
  token: z.string(),
  toolName: z.string(),
  reason: z.string(),
  args: z.record(z.string(), z.unknown()).optional(),
});
export type PermissionAsk = z.infer<typeof permissionAskSchema>;

/** A secret that an app of the sandbox needs. The secret form answers it, never the chat. */
export const sandboxSecretRequestSchema = z.object({
  app: z.string().regex(/^[A-Za-z0-9_-]{1,100}$/),
  name: z
    .string()
    .refine(
      (name) => validateSecretName(name).ok,
      "Use an uppercase server-side secret name, not a public or sandbox-reserved variable.",
    ),
});
export type SandboxSecretRequest = z.infer<typeof sandboxSecretRequestSchema>;

export const questionChoiceSchema = z.object({
  label: z.string(),
  /** What choosing it means. */
  description: z.string().optional(),
  /** Markdown shown inside the choice's card. */
  preview: z.string().optional(),
  recommended: z.boolean().optional(),
});
export type QuestionChoice = z.infer<typeof questionChoiceSchema>;

export const questionItemSchema = z.object({
  question: z.string(),
  /** A short label for when several questions stand side by side. */
  header: z.string().optional(),
  options: z.array(questionChoiceSchema).optional(),
  multiSelect: z.boolean().optional(),
});
export type QuestionItem = z.infer<typeof questionItemSchema>;

/** The run waits for the person's answer. */
export const questionAskSchema = z.object({
  /** Names the question in its answer. */
  token: z.string(),
  /** The question in plain words, also when `questions` says it in detail. */
  prompt: z.string(),
  /** Suggested answers; a free one is welcome as well. */
  options: z.array(z.string()).optional(),
  /** Proposed criteria of a standing goal, which the person may edit before answering. */
  goalCriteria: goalCriteriaTextsSchema.optional(),
  sandboxSecret: sandboxSecretRequestSchema.optional(),
  /** What stands above `questions`. */
  intro: z.string().optional(),
  questions: z.array(questionItemSchema).optional(),
});
export type QuestionAsk = z.infer<typeof questionAskSchema>;

export const questionAnswerSchema = z.object({
  token: z.string(),
  answer: z.string(),
  /** When the answer was accepted, in milliseconds since the epoch. */
  answeredAt: z.int().optional(),
});
export type QuestionAnswer = z.infer<typeof questionAnswerSchema>;
