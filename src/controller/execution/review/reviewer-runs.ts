/*
 * Has one reviewer read a thread's changes in a stage run of its own, and turns the engine's
 * answer into findings or a failure text. The read method registers a stop for the reviewer, lets
 * #ask insert and drive the run, and has reviewerEnd judge the outcome. It then stores a summary,
 * finishes the run and announces the change. What goes wrong while asking becomes an end with an
 * error or a stop, so the closing steps run in these cases too.
 */
import { randomUUID } from "node:crypto";
import type { ApiRun, AppsFacts } from "#lib/agent-runs/payload/preparation.ts";
import type { PredefinedReviewer } from "#lib/bots/review-dimensions.ts";
import { exitNote, stderrNote } from "#lib/desktop-agent/stderr-excerpt.ts";
import { cutText } from "#shared/cut-text.ts";
import type { StructuredFinding } from "#shared/review/findings.ts";
import { parseFindings, parseReviewerStatus } from "#shared/review/findings.ts";
import { sentenceOf } from "../../base/sentence-of.ts";
import type { RunArtifacts } from "../../storage/run-artifacts.ts";
import { failureToldBy, toldBy } from "../coordinator/run-events.ts";
import type { ReadyModel, RunTarget } from "../coordinator/services.ts";
import type { EngineServices } from "../services.ts";
import type { StageEnd, StageEngine, StageOutcome } from "../stage-engine.ts";
import type { LiveReview } from "./live-review.ts";
import { ONE_PASS, REVIEW_ARTIFACTS, REVIEW_COMPLETE, stoppedEnd } from "./live-review.ts";

const TIMEOUT_MS = 30 * 60_000;
const MAX_MESSAGE = 2_000;

/**
 * Takes the place of a "done" end when no status can be parsed from the answer. Otherwise an
 * answer that nobody could read would look like a review without findings.
 */
const UNREADABLE: ReviewerEnd = {
  status: "error",
  event: {
    code: "REVIEWER_UNREADABLE",
    message:
      "This reviewer's answer could not be read: it has no list of findings, and does not say that there are none.",
  },
};

/** What all reviewers of a panel share. */
export type ReviewerWork = {
  target: RunTarget;
  /** Docker's, for a thread with a copy. */
  endpoint?: string | undefined;
  gate: ReadyModel;
  apiModel?: ApiRun;
  apps: AppsFacts | null;
  /**
   * Called while the reviewer's run is being prepared, with that reviewer, so one shared work
   * object serves a whole panel.
   */
  prompts(reviewer: PredefinedReviewer): { systemPrompt: string; prompt: string };
};

/** What one reviewer came to: its findings, or why there are none to count with. */
export type ReviewerOutcome = { findings: StructuredFinding[] } | { failure: string };

/**
 * The event is required here, because a reviewer without an answer takes its failure text from it.
 */
type ReviewerEnd = { status: "done" | "error" | "cancelled"; event: NonNullable<StageEnd> };

export type ReviewerRunsOptions = Pick<EngineServices, "activity" | "engine" | "log" | "runs"> & {
  artifacts: Pick<RunArtifacts, "upsert">;
  stages: StageEngine;
  timeoutMs?: number | undefined;
};

/** Has single reviewers read a thread's changes, each in a run of its own that the thread shows. */
export class ReviewerRuns {
  readonly #options: ReviewerRunsOptions;

  constructor(options: ReviewerRunsOptions) {
    this.#options = options;
  }

  /** Never fails: whatever happens, the reviewer's run has ended then, for the thread waits for it. */
  async read(review: LiveReview, reviewer: PredefinedReviewer, work: ReviewerWork): Promise<ReviewerOutcome> {
    const { activity, log, stages } = this.#options;
    const { reviewerStops, run, stop } = review;
    const { label } = reviewer;
    const id = randomUUID();
    const ownStop = new AbortController();
    // Aborts when the whole review is stopped or when this reviewer alone is. The second goes
    // through reviewerStops, where the stop is kept under the run's id, and leaves the other
    // reviewers going.
    const signal = AbortSignal.any([stop.signal, ownStop.signal]);
    reviewerStops.set(id, ownStop);
    let text = "";
    let end: ReviewerEnd;
    try {
      const outcome = await this.#ask(id, review, reviewer, work, signal);
      text = outcome.text;
      end = reviewerEnd(outcome, signal);
      // Checked only after a "done" end, so a time-out or stop keeps its own reason.
      if (end.status === "done" && !parseReviewerStatus(text)) end = UNREADABLE;
      if (end.status === "error") this.#logFailure(id, label, outcome);
    } catch (error) {
      // A stop often surfaces as an exception too. It is no failure, so it is not logged and ends
      // as stopped.
      if (!signal.aborted) log(`Review step ${id} (${label}) failed; the review goes on without it.`, error);
      const message = cutText(sentenceOf(error, "This reviewer failed."), MAX_MESSAGE);
      end = signal.aborted ? stoppedEnd(signal) : { status: "error", event: { code: "REVIEWER_FAILED", message } };
    }
    const isAnswered = end.status === "done";
    // After "done" the status is known to parse, since an answer without one has become UNREADABLE
    // above. Every other end is summarized as "error" with no findings, even if some text had
    // arrived.
    const status = (isAnswered && parseReviewerStatus(text)) || "error";
    // The words with which a reviewer says that all is well are no finding.
    const findings = status === "findings" ? parseFindings(label, text) : [];
    // The summary is stored before the run is finished, so a run that shows as ended already has
    // it. The change is announced last, so whoever looks again then finds the final state.
    this.#summarize(id, label, status, findings.length);
    await stages.finish(id, end.status, end.event, REVIEW_COMPLETE);
    reviewerStops.delete(id);
    activity.change(run.threadId, id);
    return isAnswered ? { findings } : { failure: messageOf(end.event) };
  }

  async #ask(
    id: string,
    { engine: { engineId, model }, reviewedRunId, run: { threadId } }: LiveReview,
    reviewer: PredefinedReviewer,
    { apiModel, apps, endpoint, gate, prompts, target }: ReviewerWork,
    signal: AbortSignal,
  ): Promise<StageOutcome> {
    const { activity, runs, stages, timeoutMs = TIMEOUT_MS } = this.#options;
    const { label, slug: botSlug } = reviewer;
    const task = { id, prompt: `Code review (${label}) pass 1/1.`, engineId, model };
    // The row has to be there before the stage is driven. It hangs under the reviewed run, which
    // ties the reviewer's run to what it reads.
    const run = runs.insertStage({ ...task, threadId, parentRunId: reviewedRunId, botSlug, status: "preparing" });
    activity.change(threadId, id);
    return stages.drive(run, {
      signal,
      timeoutMs,
      // The status is published before the payload is built, so the thread can already show which
      // reviewer is at work.
      prepare: async () => {
        await stages.publish(id, { kind: "status", data: { label: `reviewing (${label.toLowerCase()})` } });
        const payload = stages.payload(run, {
          engineId,
          target,
          gate,
          apps,
          input: {
            ...prompts(reviewer),
            mode: "asking",
            autoApprove: true,
            promptCacheKey: `review-panel:${reviewedRunId}:p1`,
          },
          ...(apiModel && { apiModel }),
        });
        return { payload, gate, dockerHost: endpoint };
      },
    });
  }

  /**
   * A summary that cannot be stored is only logged, since an exception here would keep read from
   * finishing the run.
   */
  #summarize(id: string, label: string, status: string, findingCount: number): void {
    try {
      this.#options.artifacts.upsert(id, REVIEW_ARTIFACTS.summary, { status, findingCount, ...ONE_PASS, label });
    } catch (error) {
      this.#options.log(`Could not store review step ${id}'s summary.`, error);
    }
  }

  #logFailure(id: string, label: string, { terminal, timedOut }: StageOutcome): void {
    const { engine, log } = this.#options;
    const told = terminal?.kind === "error" ? terminal.data.code : `the engine ended ${terminal?.data.result.outcome}`;
    // The time-out is named first, even if the engine still sent a terminal event. The text in
    // told is used only when there is such an event.
    const how = timedOut ? "it timed out" : terminal ? told : "the engine ended without a terminal event";
    log(
      `Review step ${id} (${label}) ended with an error: ${how} (${exitNote(engine.exitCode(id))}).${stderrNote(engine.stderrExcerpt(id))}`,
    );
  }
}

/** How a reviewer's run ends after its engine has. */
export function reviewerEnd(
  { terminal, text, timedOut }: Pick<StageOutcome, "terminal" | "text" | "timedOut">,
  signal: AbortSignal,
): ReviewerEnd {
  const error = (code: string, message: string): ReviewerEnd => ({ status: "error", event: { code, message } });
  // The order of these checks decides which reason is told. A time-out comes before a stop, so it
  // is reported as an error even when the signal is aborted as well.
  if (timedOut) return error("STAGE_TIMEOUT", "Code review timed out after 30 minutes before returning a response.");
  // An engine that reports CANCELLED by itself counts as stopped, even without an aborted signal.
  if (signal.aborted || (terminal?.kind === "error" && terminal.data.code === "CANCELLED")) return stoppedEnd(signal);
  if (!terminal) return error("LOCAL_ENGINE_EXITED", "The engine stopped without finishing this review.");
  // A failure that the engine explains is passed on as its own event, which keeps its words. The
  // checks below give general words to the ends that explain nothing.
  if (failureToldBy(terminal)) return { status: "error", event: terminal };
  const { status } = toldBy(terminal);
  if (status === "cancelled") return error("REVIEWER_STOPPED", "The reviewer stopped before it finished.");
  if (status === "error") return error("REVIEWER_FAILED", "The reviewer ended with an error before it finished.");
  // An answer of only whitespace is an error, though the engine ended well.
  if (!text.trim()) return error("REVIEWER_EMPTY_RESPONSE", "This reviewer finished without a response.");
  return { status: "done", event: terminal };
}

/**
 * An event with a kind came from the engine and is asked for its failure; the others carry code
 * and message directly. Without a message the result is an empty string.
 */
function messageOf(event: NonNullable<StageEnd>): string {
  return ("kind" in event ? failureToldBy(event) : event)?.message ?? "";
}
