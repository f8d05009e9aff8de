/*
 * Keeps a person's feedback on an artifact in the database and turns it into a comment in the
 * thread and, if asked, into a run that revises the artifact. A submission is checked and summed
 * up first, then stored in one transaction together with its comment, and only after that is the
 * run started. A request for a revision waits as pending until deliver() settles it as delivered
 * or failed. What is still pending after a shutdown or a crash is taken up by recoverPending().
 * The run's ID is stored with the request, so a repeated start leads to the same run.
 */
import { randomUUID } from "node:crypto";
import { isDeepStrictEqual } from "node:util";
import { ArtifactConflictError } from "#lib/web-artifacts/artifact-refused.ts";
import type { ArtifactFeedbackManifest } from "#lib/web-artifacts/feedback-manifest.ts";
import { artifactFeedbackComment, artifactRevisionPrompt } from "#lib/web-artifacts/feedback-messages.ts";
import { ArtifactResponse } from "#lib/web-artifacts/feedback-response.ts";
import { artifactFeedbackSummary } from "#lib/web-artifacts/feedback-summary.ts";
import type { ArtifactReview, ReviewSubmission, Viewer } from "#lib/web-artifacts/review.ts";
import { validateArtifactResponse } from "#lib/web-artifacts/validate-response.ts";
import { COMMENT_BODY_MAX } from "#shared/comments/comment-input.ts";
import { cutText } from "#shared/cut-text.ts";
import { uuidSchema } from "#shared/ids.ts";
import { sentenceOf } from "../../base/sentence-of.ts";
import type { ThreadComments } from "../../storage/comments/thread-comments.ts";
import type { Database } from "../../storage/database.ts";
import { latestRunFor } from "../../storage/runs/succession.ts";
import type { ArtifactRevision, WebArtifact } from "../artifact-records.ts";
import type { WebArtifacts } from "../web-artifacts.ts";
import type { ArtifactDraft, ArtifactRestore, ArtifactSubmission } from "./requests.ts";
import { ArtifactReviewError } from "./review-error.ts";

/**
 * Counted in characters of the summary. Longer feedback is refused before anything is stored, so
 * the person can shorten it.
 */
const SUMMARY_MAX = 26_000;
const SUBMISSIONS_MAX = 100;
/**
 * For each call of recoverPending(). Requests beyond it stay pending until the next call.
 */
const RECOVERED_MAX = 100;
const NAME_MAX = 200;
const ERROR_MAX = 1_000;
const VERSION_NOT_FOUND = "Artifact version not found.";

type DeliveryStatus = "pending" | "delivered" | "failed";
type Options = {
  database: Database;
  webArtifacts: WebArtifacts;
  comments: Pick<ThreadComments, "create">;
  /** Accepts the run, or finds it when it was accepted before. */
  startRun(run: { runId: string; threadId: string; prompt: string }): unknown;
  /** From then on no run is accepted. */
  isClosing(): boolean;
  /**
   * Called after new feedback is committed, but not when a submission is merely repeated.
   */
  changed(threadId: string): void;
};

/** What the person says to the artifacts of agents: drafts, what was sent, and the revisions that it asked for. */
export class ArtifactFeedback {
  readonly #options: Options;

  constructor(options: Options) {
    this.#options = options;
  }

  /** All that the viewer shows beside a revision; the current one when none is named. */
  review(slug: string, revisionId: string | null, viewer: Viewer): ArtifactReview {
    const { webArtifacts } = this.#options;
    const artifact = this.#available(slug);
    // A malformed ID is answered with 400 before any lookup, a well-formed one that isn't found
    // with 404.
    if (revisionId !== null && !uuidSchema.safeParse(revisionId).success)
      throw new ArtifactReviewError(400, "Invalid artifact revision.");
    const revision = webArtifacts.revision(artifact.id, revisionId ?? artifact.revision);
    if (!revision) throw new ArtifactReviewError(404, VERSION_NOT_FOUND);
    const { id, version, feedback, title } = revision;
    // Without a draft, the answers that were last sent for this revision are offered as version 0.
    // The first save then creates version 1.
    return {
      revision: { id, version, feedback, title },
      latestRevision: artifact.revision,
      history: webArtifacts.history(artifact.id),
      draft: this.#draft(id) ?? { response: this.#sentAnswers(id), version: 0 },
      submissions: this.#submissions(artifact.id, viewer),
      userId: viewer.id,
      canWrite: true,
    };
  }

  saveDraft(slug: string, { revisionId, baseVersion, response }: ArtifactDraft): { version: number } {
    return refusing(() => {
      const { feedback } = this.#reviewed(this.#available(slug), revisionId);
      // The checked response is what gets stored. A failed check throws before the transaction
      // begins.
      const stored = JSON.stringify(validateArtifactResponse(feedback, response));
      return this.#options.database.transaction(() => {
        const draft = this.#draft(revisionId);
        // The comparison and the write share a transaction, so two windows that both build on
        // version 1 can't both write version 2. The second finds 2 and is refused. With no draft
        // stored, any base version is accepted.
        if (draft && draft.version !== baseVersion)
          throw new ArtifactConflictError("This draft changed in another tab. Reload to review the saved answers.");
        const version = (draft?.version ?? 0) + 1;
        this.#options.database.sqlite
          .prepare(
            `INSERT OR REPLACE INTO web_artifact_feedback_drafts (revision_id, response_json, version, updated_at)
             VALUES (?, ?, ?, ?)`,
          )
          .run(revisionId, stored, version, new Date().toISOString());
        return { version };
      });
    });
  }

  /** Puts the feedback into the thread and, when that is wanted, has an agent revise the artifact. Once for each id. */
  submit(slug: string, body: ArtifactSubmission, viewer: Viewer) {
    return refusing(() => {
      const artifact = this.#available(slug);
      const revision = this.#reviewed(artifact, body.revisionId);
      // Feedback that is empty, invalid or too long fails here, before anything is written.
      const checked = checkArtifactSubmission(revision.feedback, body.response);
      const { database, changed } = this.#options;
      const { isNew, ...stored } = database.transaction(() => {
        // The checked response is compared, because that is the form that was stored. An answer
        // sent as confirmed may have been stored as changed, and the raw body would then look like
        // different feedback.
        const earlier = this.#repeated(artifact, { ...body, response: checked.response });
        if (earlier) return { ...earlier, isNew: false };
        // This comes after the look for a repeat, so feedback that was accepted before the thread
        // was archived still gets its answer when it is sent again.
        if (body.intent === "revise") this.#assertTakesPrompts(artifact.threadId);
        return { ...this.#store({ artifact, revision, checked, viewer }, body), isNew: true };
      });
      if (isNew) changed(artifact.threadId);
      // The run is started outside the transaction, so a failed start leaves the feedback and its
      // comment in place. A repeated submission that is still pending gets another attempt here.
      // One that failed keeps that status.
      const status = stored.status === "pending" ? this.deliver(body.submissionId) : stored.status;
      // Each row has a run ID, but a mere comment has no run behind it, so the caller gets null.
      return { id: body.submissionId, status, runId: body.intent === "revise" ? stored.runId : null };
    });
  }

  /** Brings an earlier version back as the newest one. */
  restore(slug: string, { revisionId, baseRevision }: ArtifactRestore): { revision: string } {
    return refusing(() => {
      this.#available(slug);
      return { revision: this.#options.webArtifacts.restore({ slug, revisionId, baseRevision }) };
    });
  }

  /** Starts the run that a waiting request asks for, and tells what became of the request. */
  deliver(submissionId: string): DeliveryStatus {
    const { database, isClosing, startRun } = this.#options;
    // The condition on the status makes a settled request come back empty, so it isn't started
    // again.
    const waiting = database.sqlite
      .prepare(
        `SELECT feedback.run_id AS runId, feedback.revision_id AS revisionId, feedback.summary, slug, version,
           artifact.title, artifact.thread_id AS threadId, artifact.status = 'active' AND visibility <> 'revoked' AS isThere
         FROM web_artifact_feedback AS feedback
         JOIN web_artifacts AS artifact ON artifact.id = feedback.artifact_id
         JOIN web_artifact_revisions AS revision ON revision.id = feedback.revision_id
         WHERE feedback.id = ? AND feedback.status = 'pending' AND intent = 'revise'`,
      )
      .get(submissionId) as WaitingRequest | undefined;
    if (!waiting) return "delivered";
    try {
      // Thrown inside the try, so that an artifact that was withdrawn in the meantime settles the
      // request as failed, with this sentence for the viewer.
      if (!waiting.isThere) throw new Error("Artifact or feedback author is no longer available.");
      const { runId, threadId } = waiting;
      // startRun() has to report failure by throwing, as its return value is ignored. After a
      // crash between this call and the settling below, the request is still pending and is
      // started again with the same run ID.
      startRun({ runId, threadId, prompt: artifactRevisionPrompt({ ...waiting, submissionId }) });
    } catch (error) {
      // The next start takes it up.
      if (isClosing()) return "pending";
      return this.#settle(submissionId, "failed", sentenceOf(error, "The revision could not be started."));
    }
    return this.#settle(submissionId, "delivered", null);
  }

  /** Delivers what an earlier run of the controller left waiting, the oldest first, and counts it. */
  recoverPending(): number {
    // The rowid decides between requests that were stored in the same millisecond.
    const waiting = this.#options.database.sqlite
      .prepare(
        `SELECT id FROM web_artifact_feedback WHERE status = 'pending' ORDER BY created_at, rowid LIMIT ${RECOVERED_MAX}`,
      )
      .all();
    // An error from startRun() is settled inside deliver(), so one request that can't be started
    // does not hold up the rest. The count therefore includes requests that failed.
    for (const { id } of waiting) this.deliver(id as string);
    return waiting.length;
  }

  #available(slug: string): WebArtifact {
    const artifact = this.#options.webArtifacts.getBySlug(slug);
    // An unknown slug, an inactive artifact and a revoked one all get the same answer.
    if (artifact?.status !== "active" || artifact.visibility === "revoked")
      throw new ArtifactReviewError(404, "Artifact unavailable.");
    return artifact;
  }

  #reviewed({ id }: WebArtifact, revisionId: string): ArtifactRevision {
    const revision = this.#options.webArtifacts.revision(id, revisionId);
    if (!revision) throw new ArtifactReviewError(400, VERSION_NOT_FOUND);
    return revision;
  }

  #draft(revisionId: string): ArtifactReview["draft"] | null {
    const row = this.#options.database.sqlite
      .prepare("SELECT response_json AS response, version FROM web_artifact_feedback_drafts WHERE revision_id = ?")
      .get(revisionId) as { response: string; version: number } | undefined;
    // The stored text is parsed and put through the schema again, and replaces the raw column of
    // the same name.
    return row ? { ...row, response: ArtifactResponse.parse(JSON.parse(row.response)) } : null;
  }

  /** The person has said them, and sends them again with what they say next. */
  #sentAnswers(revisionId: string): ArtifactResponse {
    // Only the answers are carried over. Comments and the note are left out, or they would be sent
    // a second time. Without an earlier submission, the schema fills in an empty response.
    const row = this.#options.database.sqlite
      .prepare(
        `SELECT response_json ->> '$.answers' AS answers FROM web_artifact_feedback WHERE revision_id = ?
         ORDER BY created_at DESC, rowid DESC LIMIT 1`,
      )
      .get(revisionId) as { answers: string } | undefined;
    return ArtifactResponse.parse(row ? { answers: JSON.parse(row.answers) } : {});
  }

  /** Else the feedback would be used up, and nobody would act on it. */
  #assertTakesPrompts(threadId: string): void {
    const { sqlite } = this.#options.database;
    if (sqlite.prepare("SELECT 1 FROM threads WHERE id = ? AND archived_at IS NOT NULL").get(threadId))
      throw new ArtifactReviewError(409, "This thread is archived. Restore it to continue.");
  }

  #submissions(artifactId: string, viewer: Viewer): ReviewSubmission[] {
    const { sqlite } = this.#options.database;
    const rows = sqlite
      .prepare(
        `SELECT id, revision_id, summary, status, intent, error, run_id, created_at FROM web_artifact_feedback
         WHERE artifact_id = ? ORDER BY created_at DESC, rowid DESC LIMIT ${SUBMISSIONS_MAX}`,
      )
      .all(artifactId) as Omit<ReviewSubmission, "authorId" | "author" | "runStatus">[];
    // The viewer's word for a running run is "streaming". Other statuses pass through as they are.
    const statusOf = sqlite.prepare(
      "SELECT CASE status WHEN 'running' THEN 'streaming' ELSE status END AS status FROM runs WHERE id = ?",
    );
    return rows.map((row) => {
      // The stored run may have handed its prompt to another run or been tried again, so its
      // latest successor is looked up. A mere comment has an ID that no run was started with, and
      // its status becomes null.
      const run = statusOf.get(latestRunFor(sqlite, row.run_id));
      const runStatus = (run?.["status"] ?? null) as ReviewSubmission["runStatus"];
      // No author is stored with a submission, so each one is shown under the name of whoever is
      // looking.
      return { ...row, runStatus, authorId: viewer.id, author: viewer.name };
    });
  }

  /** The feedback that this very request sent before. */
  #repeated({ id }: WebArtifact, body: ArtifactSubmission): StoredSubmission | null {
    const earlier = this.#options.database.sqlite
      .prepare(
        `SELECT artifact_id AS artifactId, revision_id AS revisionId, response_json AS response, intent, status,
           run_id AS runId
         FROM web_artifact_feedback WHERE id = ?`,
      )
      .get(body.submissionId) as (StoredSubmission & Record<string, string>) | undefined;
    if (!earlier) return null;
    // The new response takes a trip through JSON because the stored one did. That drops undefined
    // properties, which would otherwise count as a difference in the strict comparison. The order
    // of keys doesn't matter.
    const isSame =
      earlier["artifactId"] === id &&
      earlier["revisionId"] === body.revisionId &&
      earlier["intent"] === body.intent &&
      isDeepStrictEqual(JSON.parse(earlier["response"]!), JSON.parse(JSON.stringify(body.response)));
    if (!isSame) throw new ArtifactConflictError("That submission ID was already used for different feedback.");
    return { status: earlier.status, runId: earlier.runId };
  }

  /**
   * Has to run inside the transaction of submit(). The row, the comment and the removal of the
   * draft belong together: with only some of them done, feedback could be lost or offered for
   * sending twice.
   */
  #store(
    { artifact, revision, checked: { response, summary }, viewer }: Reviewed,
    { submissionId, intent }: ArtifactSubmission,
  ): StoredSubmission {
    const { comments, database } = this.#options;
    // Chosen before the run exists, and stored with the request, so that each later attempt to
    // start it uses the same ID.
    const runId = randomUUID();
    // A mere comment has nothing to wait for and is settled from the start.
    const status = intent === "revise" ? "pending" : "delivered";
    database.sqlite
      .prepare(
        `INSERT INTO web_artifact_feedback (id, artifact_id, revision_id, response_json, summary, intent, status, run_id,
           error, created_at) VALUES (?, ?, ?, ?, ?, ?, ?, ?, NULL, ?)`,
      )
      .run(
        submissionId,
        artifact.id,
        revision.id,
        JSON.stringify(response),
        summary,
        intent,
        status,
        runId,
        new Date().toISOString(),
      );
    const { title, version, id: revisionId } = revision;
    const body = artifactFeedbackComment({ title, slug: artifact.slug, revisionId, version, summary, intent });
    // The name is cut before it is trimmed, and a blank one becomes "You".
    comments.create({
      threadId: artifact.threadId,
      submissionId,
      body: cutText(body, COMMENT_BODY_MAX),
      authorName: cutText(viewer.name, NAME_MAX).trim() || "You",
    });
    // From here on review() falls back to the answers just sent.
    database.sqlite.prepare("DELETE FROM web_artifact_feedback_drafts WHERE revision_id = ?").run(revisionId);
    return { status, runId };
  }

  /**
   * Updates the row only while it is pending, so an outcome that was already noted is not
   * overwritten. A null error stays null.
   */
  #settle<Status extends DeliveryStatus>(submissionId: string, status: Status, error: string | null): Status {
    this.#options.database.sqlite
      .prepare("UPDATE web_artifact_feedback SET status = ?, error = ? WHERE id = ? AND status = 'pending'")
      .run(status, error && cutText(error, ERROR_MAX), submissionId);
    return status;
  }
}

type StoredSubmission = { status: DeliveryStatus; runId: string };
type WaitingRequest = {
  runId: string;
  revisionId: string;
  summary: string;
  slug: string;
  version: number;
  title: string;
  threadId: string;
  /**
   * SQLite has no booleans: 1 when the artifact is active and not revoked, 0 otherwise.
   */
  isThere: number;
};
type Reviewed = {
  artifact: WebArtifact;
  revision: ArtifactRevision;
  checked: ReturnType<typeof checkArtifactSubmission>;
  viewer: Viewer;
};

/** The feedback as it is sent, in data and in words. */
function checkArtifactSubmission(manifest: ArtifactFeedbackManifest, given: ArtifactResponse) {
  const response = validateArtifactResponse(manifest, given);
  const summary = artifactFeedbackSummary(manifest, response);
  if (summary.length > SUMMARY_MAX)
    throw new ArtifactReviewError(
      400,
      "This feedback is too long to send in one message. Shorten the answers or comments and try again.",
    );
  // One answer in any state but "unanswered" is enough, "not-applicable" included. A note of
  // nothing but spaces does not count.
  const isAnswered = Object.values(response.answers).some(({ state }) => state !== "unanswered");
  if (!isAnswered && response.comments.length === 0 && !response.note.trim())
    throw new ArtifactReviewError(400, "Add an answer or comment before sending feedback.");
  return { response, summary };
}

/** Every failure has a status and a sentence for the viewer. */
function refusing<Result>(work: () => Result): Result {
  // Catches only what is thrown while `work` runs. A promise that it returned would reject
  // outside, so the work has to be synchronous.
  try {
    return work();
  } catch (error) {
    // These errors already have their status, such as the 404 of #available(), and would lose it
    // below.
    if (error instanceof ArtifactReviewError) throw error;
    const status = error instanceof ArtifactConflictError ? 409 : 400;
    throw new ArtifactReviewError(status, sentenceOf(error, "Could not save feedback."));
  }
}
