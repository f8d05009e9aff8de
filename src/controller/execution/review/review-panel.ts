/*
 * Takes one review from capturing the changes to a stored result. Preparation runs under a place
 * in the work queue, which is given back before the reviewers begin to read the same prepared
 * work. Their answers are merged and stored, and then either the result is returned or PanelFailed
 * is thrown. A stop ends the review by throwing, before any result is stored.
 */
import { type PanelPace, runStaggeredPanel } from "#lib/agent-runs/code-review-stage/panel-scheduling.ts";
import type { ReviewResult } from "#lib/agent-runs/code-review-stage/review-core.ts";
import { mergePartialReviews } from "#lib/agent-runs/code-review-stage/review-core.ts";
import type { RepoDiff } from "#lib/agent-runs/code-review-stage/review-scope.ts";
import { fingerprintDiffs } from "#lib/agent-runs/code-review-stage/review-scope.ts";
import { reviewerPrompts } from "#lib/agent-runs/code-review-stage/reviewer-prompt.ts";
import type { ApiRun } from "#lib/agent-runs/payload/preparation.ts";
import { providerOfEngine } from "#shared/engines/engine-id.ts";
import { unlessAborted } from "#shared/waiting.ts";
import type { ThreadPlaces } from "../../workspace/folders/places.ts";
import type { EngineServices, ModelServices } from "../services.ts";
import type { LiveReview } from "./live-review.ts";
import { ONE_PASS, REVIEW_ARTIFACTS } from "./live-review.ts";
import type { ReviewedChanges } from "./reviewed-changes.ts";
import type { ReviewerRunsOptions, ReviewerWork } from "./reviewer-runs.ts";
import { ReviewerRuns } from "./reviewer-runs.ts";

/** For whoever reads how a review was chosen: here the person always asks for it. */
const SELECTION = {
  reviewSelection: { requested: "deep", resolved: "deep", reason: "requested manually", source: "explicit" },
};

/** No reviewer gave an answer. */
export class PanelFailed extends Error {}

export type ReviewPanelOptions = ReviewerRunsOptions &
  Pick<EngineServices, "appsOf" | "beforeStart" | "workQueue"> & {
    changes: ReviewedChanges;
    gate: ModelServices["gate"];
    /** Unlocks the key of a model that the person pays for. */
    apiRun(engineId: string): Promise<ApiRun>;
    places: Pick<ThreadPlaces, "target">;
    pace?: PanelPace | undefined;
  };

/** Has several reviewers read the same changes, and puts together what they found. */
export class ReviewPanel {
  readonly #options: ReviewPanelOptions;
  readonly #reviewers: ReviewerRuns;

  constructor(options: ReviewPanelOptions) {
    this.#options = options;
    this.#reviewers = new ReviewerRuns(options);
  }

  /** Gives the stored result, or null when nothing is left to review. It fails when the review is stopped. */
  async review(review: LiveReview): Promise<ReviewResult | null> {
    const { artifacts, pace } = this.#options;
    const { reviewers, run, stop } = review;
    const { signal } = stop;
    const prepared = await this.#prepare(review);
    if (!prepared) {
      // Only a summary is written in this case. Without a result artifact a later fix finds
      // nothing to work on.
      const reason = "There are no changes to review.";
      const skipped = { status: "skipped", reason, findingCount: 0, ...ONE_PASS, label: "Code review" };
      artifacts.upsert(run.id, REVIEW_ARTIFACTS.summary, skipped);
      return null;
    }
    const count = `${reviewers.length} ${reviewers.length === 1 ? "reviewer" : "reviewers"}`;
    await this.#say(run.id, "deep review", count);
    const outcomes = await runStaggeredPanel(
      reviewers,
      (reviewer) => this.#reviewers.read(review, reviewer, prepared.work),
      { ...pace, signal },
    );
    // Keeps a stopped review from storing what some reviewers had found by then as if it were the
    // whole result.
    signal.throwIfAborted();

    const answers = outcomes.flatMap((outcome) => ("findings" in outcome ? [outcome.findings] : []));
    // Matches outcomes to reviewers by position, so both lists must keep the same order: if the
    // second of three failed, silent holds just the second label.
    const silent = reviewers.filter((_, at) => "failure" in outcomes[at]!).map(({ label }) => label);
    const panel = { count: reviewers.length, silent };
    // One answer is enough for a result. The merge is told how many were asked and who stayed
    // silent; null means that nobody answered.
    const result = answers.length > 0 ? mergePartialReviews(answers.flat(), panel) : null;
    // Stored before the failure is thrown, so that a panel without answers still leaves a summary
    // with the status error.
    this.#store(run.id, result, prepared.diffs);
    if (result) return result;
    // Failures without a text are passed over. The first that has one becomes the message of the
    // whole panel.
    const failures = outcomes.flatMap((outcome) => ("failure" in outcome && outcome.failure ? [outcome.failure] : []));
    throw new PanelFailed(failures[0] ?? "No reviewer could finish.");
  }

  /** Holds a place in the queue of its own; each reviewer then gets another one. */
  async #prepare(review: LiveReview): Promise<{ diffs: RepoDiff[]; work: ReviewerWork } | null> {
    const { run, stop } = review;
    const { signal } = stop;
    const item = { id: run.id, threadId: run.threadId, label: "Preparing review" };
    const release = await this.#options.workQueue.acquire(item, signal);
    try {
      // Docker may take its time, which a quit has not.
      return await unlessAborted(this.#makeReady(review), signal, () => {
        throw signal.reason;
      });
    } finally {
      // Runs after success, failure and stop alike, since a place that is kept would be lost to
      // other work in the queue.
      release();
    }
  }

  async #makeReady({ engine: { engineId }, place, run, stop }: LiveReview) {
    const { apiRun, appsOf, beforeStart, changes, gate, places } = this.#options;
    const { signal } = stop;
    await beforeStart(run);
    await this.#say(run.id, "capturing diff", "pass 1 of 1");
    const diffs = await changes.capture(run.threadId, place);
    if (diffs.length === 0) return null;
    // The caller may have stopped waiting by now, so this work checks the signal itself before it
    // goes on to the gate, the key and the sandbox.
    signal.throwIfAborted();
    const answer = await gate(engineId);
    if (!answer.ok) throw new Error(answer.message);
    // Only engines of the api provider have a key unlocked. For others this stays undefined, and
    // work gets no apiModel field.
    const apiModel = providerOfEngine(engineId) === "api" ? await apiRun(engineId) : undefined;
    signal.throwIfAborted();
    const { target, endpoint } = await places.target(place, {
      beforeSandbox: () => this.#say(run.id, "preparing the sandbox"),
    });
    const work: ReviewerWork = {
      target,
      endpoint,
      gate: answer,
      apps: await appsOf(run.threadId),
      ...(apiModel && { apiModel }),
      // Called with a reviewer's own system prompt, while the captured changes are the same for
      // all of them.
      prompts: ({ systemPrompt }) => reviewerPrompts(diffs, systemPrompt),
    };
    return { diffs, work };
  }

  #say(runId: string, label: string, note?: string): Promise<void> {
    return this.#options.stages.publish(runId, { kind: "status", data: { label, ...(note && { note }) } });
  }

  #store(runId: string, result: ReviewResult | null, diffs: readonly RepoDiff[]): void {
    const { artifacts } = this.#options;
    // The defaults serve a missing result: the result artifact then has the status findings with
    // an empty text, which ReviewFixes does not accept as something to fix. The error shows in
    // terminatedBy and in the summary.
    const { findingCount = 0, reason, status = "findings", text = "" } = result ?? {};
    // Gives error without a result and clean for a clean one. With findings it is false, and the
    // field is left out below.
    const terminatedBy = result ? status === "clean" && "clean" : "error";
    artifacts.upsert(runId, REVIEW_ARTIFACTS.result, {
      ...ONE_PASS,
      text,
      status,
      diffFingerprint: fingerprintDiffs(diffs),
      ...(terminatedBy && { terminatedBy }),
      ...SELECTION,
    });
    artifacts.upsert(runId, REVIEW_ARTIFACTS.summary, {
      status: result ? status : "error",
      findingCount,
      ...(reason && { reason }),
      ...ONE_PASS,
      label: "Review panel",
      ...SELECTION,
    });
  }
}
