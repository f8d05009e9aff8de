import { z } from "zod";
import { ArtifactValue, artifactFieldIdSchema } from "./feedback-manifest.ts";

const answerSchema = z.object({
  state: z.enum(["confirmed", "changed", "unanswered", "not-applicable"]),
  value: ArtifactValue.optional(),
});

const commentSchema = z.object({
  section: z.string().max(200),
  /** What the person had marked in the artifact. */
  quote: z.string().max(2_000).optional(),
  text: z.string().trim().min(1).max(8_000),
});

/** What the person says to a revision: answers by the ids of its questions, comments, and a closing note. */
export const ArtifactResponse = z.object({
  answers: z.record(artifactFieldIdSchema, answerSchema).default({}),
  comments: z.array(commentSchema).max(80).default([]),
  note: z.string().max(16_000).default(""),
});
export type ArtifactResponse = z.infer<typeof ArtifactResponse>;
export type ArtifactAnswer = z.infer<typeof answerSchema>;
