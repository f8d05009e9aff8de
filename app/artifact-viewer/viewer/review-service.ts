import type { ArtifactResponse } from "#lib/web-artifacts/feedback-response.ts";
import type { ArtifactReview } from "#lib/web-artifacts/review.ts";
import { config } from "./page.ts";

const UNREACHABLE = "Tarnwick can't be reached. Try again in a moment.";

/** Asks the application about the review of this artifact. A failure has the sentence for the person. */
async function ask<Answer>(path: string, init: RequestInit = {}): Promise<Answer> {
  const response = await fetch(`/api/artifact-review/${encodeURIComponent(config.slug)}${path}`, init).catch(
    () => null,
  );
  const answer = await response?.json().catch(() => null);
  if (!response?.ok) throw new Error(answer?.message ?? UNREACHABLE);
  return answer as Answer;
}

const write = <Answer>(action: string, body: object, init: RequestInit = {}) =>
  ask<Answer>(`/${action}`, {
    ...init,
    method: "POST",
    headers: { "x-artifact-review-token": config.reviewToken },
    body: JSON.stringify(body),
  });

type Sent = { id: string; status: "pending" | "delivered" | "failed"; runId: string | null };
type Submission = { submissionId: string; response: ArtifactResponse; intent: "comment" | "revise" };

export const reviewService = {
  read: () => ask<ArtifactReview>(`?revision=${encodeURIComponent(config.revision)}`),
  /** `keepalive` has the save outlive the page. */
  saveDraft: (baseVersion: number, response: ArtifactResponse, { keepalive = false } = {}) =>
    write<{ version: number }>("draft", { revisionId: config.revision, baseVersion, response }, { keepalive }),
  submit: (submission: Submission) => write<Sent>("submit", { revisionId: config.revision, ...submission }),
  restore: (revisionId: string, baseRevision: string) =>
    write<{ revision: string }>("restore", { revisionId, baseRevision }),
};
