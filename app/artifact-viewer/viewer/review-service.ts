/*
 * Sends the viewer's requests about one artifact and turns failures into errors with a sentence
 * for the person. Reads go straight to the application, while writes also carry a token and are
 * tried a second time with a new one if the first is forbidden. An error keeps the HTTP status, or
 * 0 when no response came, and callers use it to tell a passing failure from a lasting one. The
 * config is shared state: a renewed token is put into it for all later writes.
 */
import type { ArtifactResponse } from "#lib/web-artifacts/feedback-response.ts";
import type { ArtifactReview } from "#lib/web-artifacts/review.ts";
import { config } from "./page.ts";

const FORBIDDEN = 403;
const UNREACHABLE = "Tarnwick can't be reached. Try again in a moment.";

/** Answers with the failure's sentence for the person. */
class Refused extends Error {
  readonly status: number;

  constructor(status: number, message: string) {
    super(message);
    this.status = status;
  }
}

/** The application was not there, or could not answer just then. */
export const isPassing = (error: unknown) => error instanceof Refused && (error.status === 0 || error.status >= 500);

async function ask<Answer>(path: string, init: RequestInit = {}): Promise<Answer> {
  // A fetch that gets no response rejects; as null it takes the same path below as a refusal.
  const response = await fetch(`/api/artifact-review/${encodeURIComponent(config.slug)}${path}`, init).catch(
    () => null,
  );
  const answer = await response?.json().catch(() => null);
  // No response gives status 0, and a 502 with an HTML body keeps its 502; both get the general
  // sentence, as neither holds a message in JSON.
  if (!response?.ok) throw new Refused(response?.status ?? 0, answer?.message ?? UNREACHABLE);
  return answer as Answer;
}

async function write<Answer>(action: string, body: object, init: RequestInit = {}): Promise<Answer> {
  // A function, so that the second try reads the token from the config again.
  const send = () =>
    ask<Answer>(`/${action}`, {
      ...init,
      method: "POST",
      headers: { "x-artifact-review-token": config.reviewToken },
      body: JSON.stringify(body),
    });
  try {
    return await send();
  } catch (error) {
    if (!(error instanceof Refused) || error.status !== FORBIDDEN) throw error;
    await renewToken();
    // Not caught any more: a second refusal goes to the caller instead of starting a loop.
    return send();
  }
}

/** The application makes new tokens whenever its controller starts, and what is written here must outlive that. */
async function renewToken(): Promise<void> {
  // The page's own address is loaded again, since its config element carries a token.
  const page = await (await fetch(location.href)).text();
  const fresh = new DOMParser().parseFromString(page, "text/html").getElementById("artifact-config");
  // Only the token is taken over, so the revision in the config stays the one on display. Without
  // the element the old token remains.
  if (fresh) Object.assign(config, { reviewToken: (JSON.parse(fresh.textContent) as typeof config).reviewToken });
}

type Sent = { id: string; status: "pending" | "delivered" | "failed"; runId: string | null };
type Submission = { submissionId: string; response: ArtifactResponse; intent: "comment" | "revise" };

export const reviewService = {
  read: () => ask<ArtifactReview>(`?revision=${encodeURIComponent(config.revision)}`),
  /** `keepalive` has the save outlive the page. */
  saveDraft: (baseVersion: number, response: ArtifactResponse, { keepalive = false } = {}) =>
    write<{ version: number }>("draft", { revisionId: config.revision, baseVersion, response }, { keepalive }),
  // Feedback is tied to the revision that the page shows, even if a newer one exists by now.
  submit: (submission: Submission) => write<Sent>("submit", { revisionId: config.revision, ...submission }),
  restore: (revisionId: string, baseRevision: string) =>
    write<{ revision: string }>("restore", { revisionId, baseRevision }),
};
