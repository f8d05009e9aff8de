import { z } from "zod";
import { ArtifactResponse } from "#lib/web-artifacts/feedback-response.ts";
import { uuidSchema } from "#shared/ids.ts";

export const artifactDraftBody = z.strictObject({
  revisionId: uuidSchema,
  /** The version of the draft that the viewer saw last. */
  baseVersion: z.int().min(0),
  response: ArtifactResponse,
});

export const artifactSubmitBody = z.strictObject({
  revisionId: uuidSchema,
  /** Made by the viewer, once for each feedback and kept across retries. */
  submissionId: uuidSchema,
  response: ArtifactResponse,
  intent: z.enum(["comment", "revise"]),
});

export const artifactRestoreBody = z.strictObject({
  revisionId: uuidSchema,
  /** The current revision as the viewer knows it. */
  baseRevision: uuidSchema,
});

export type ArtifactDraft = z.output<typeof artifactDraftBody>;
export type ArtifactSubmission = z.output<typeof artifactSubmitBody>;
export type ArtifactRestore = z.output<typeof artifactRestoreBody>;
