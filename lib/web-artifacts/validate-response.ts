/*
 * Turns an unknown input into a response that fits its manifest. A single answer that fails
 * refuses the whole response.
 */
import type { ArtifactFeedbackManifest } from "./feedback-manifest.ts";
import { validArtifactValue } from "./feedback-manifest.ts";
import type { ArtifactAnswer } from "./feedback-response.ts";
import { ArtifactResponse } from "./feedback-response.ts";
import { answeredState } from "./feedback-summary.ts";

/** The response as it is stored: each answer fits its question, and its state follows from its value. */
export function validateArtifactResponse(manifest: ArtifactFeedbackManifest, input: unknown): ArtifactResponse {
  const { answers, ...said } = ArtifactResponse.parse(input);
  const checked = Object.entries(answers).map(([id, { state, value }]): [string, ArtifactAnswer] => {
    // Comparing ids, not looking up a key, keeps inherited names such as "toString" from matching.
    const field = manifest.fields.find((asked) => asked.id === id);
    if (!field) throw new Error(`Unknown feedback field: ${id}`);
    if (state === "unanswered" || state === "not-applicable") return [id, { state }];
    if (value === undefined || !validArtifactValue(field, value)) throw new Error(`Invalid answer: ${field.label}`);
    // The state sent is ignored here: with 12 proposed, 13 becomes "changed" even if it came as
    // "confirmed".
    return [id, { state: answeredState(field, value), value }];
  });
  return { answers: Object.fromEntries(checked), ...said };
}
