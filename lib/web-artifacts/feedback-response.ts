import { z } from "zod";
import type { ArtifactFeedbackManifest } from "./feedback-manifest.ts";
import { ArtifactValue, artifactFieldIdSchema, validArtifactValue } from "./feedback-manifest.ts";
import { answeredState, fieldOf } from "./feedback-summary.ts";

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

/** The response as it is stored: each answer fits its question, and its state follows from its value. */
export function validateArtifactResponse(manifest: ArtifactFeedbackManifest, input: unknown): ArtifactResponse {
  const { answers, ...said } = ArtifactResponse.parse(input);
  const checked = Object.entries(answers).map(([id, { state, value }]): [string, ArtifactAnswer] => {
    const field = fieldOf(manifest, id);
    if (!field) throw new Error(`Unknown feedback field: ${id}`);
    if (state === "unanswered" || state === "not-applicable") return [id, { state }];
    if (value === undefined || !validArtifactValue(field, value)) throw new Error(`Invalid answer: ${field.label}`);
    return [id, { state: answeredState(field, value), value }];
  });
  return { answers: Object.fromEntries(checked), ...said };
}
