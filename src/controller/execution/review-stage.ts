/*
 * Carries a local review of a thread's work from request to end. A start checks the thread, the
 * workspace and the model, inserts a stage run and leaves it to a drive in the background, which
 * has the panel read the changes, ends the run and may queue a fix. The map of live reviews is how
 * a cancel or a close reaches a review under way, and the drive takes its entry out at the end.
 * Runs still live in storage without a driver are ended on recovery, before forgotten fixes are
 * caught up. Reasons not to start reach the caller as ReviewRefused.
 */
import { randomUUID } from "node:crypto";
import { z } from "zod";
import { QUIT_ENGINE_DRAIN_MS } from "#ipc/quit-budget.ts";
import type { ReviewerOption, ReviewModelChoice, ReviewStep } from "#ipc/review.ts";
import { reviewModelChoiceSchema } from "#ipc/review.ts";
import type { PanelPace } from "#lib/agent-runs/code-review-stage/panel-scheduling.ts";
import { isReadOnlyThread } from "#lib/agent-runs/mode-resolution.ts";
import type { PredefinedReviewer } from "#lib/bots/review-dimensions.ts";
import { predefinedReviewers } from "#lib/bots/review-dimensions.ts";
import { cutText } from "#shared/cut-text.ts";
import { getCodeReviewModelOverride } from "#shared/product/run-settings.ts";
import { hasEnded } from "#shared/product/run-status.ts";
import { inTime } from "#shared/waiting.ts";
import { sentenceOf } from "../base/sentence-of.ts";
import type { Controller } from "../facade/controller.ts";
import type { Run } from "../storage/runs/run.ts";
import type { ThreadPlaces } from "../workspace/folders/places.ts";
import type { LiveReview } from "./review/live-review.ts";
import { REVIEW_ARTIFACTS, REVIEW_BOT_SLUG, REVIEW_COMPLETE, stoppedEnd } from "./review/live-review.ts";
import { ReviewFixes } from "./review/review-fixes.ts";
import type { ReviewPanelOptions } from "./review/review-panel.ts";
import { PanelFailed, ReviewPanel } from "./review/review-panel.ts";
import { ReviewRefused } from "./review/review-refused.ts";
import { ReviewedChanges } from "./review/reviewed-changes.ts";
import type { ReviewerEngine } from "./review/reviewer-engine.ts";
import { engineOfRun, reviewerEngine } from "./review/reviewer-engine.ts";
import type { EngineServices } from "./services.ts";

export const REVIEW_STAGE_LABEL = "review step";

const MODEL_SETTING = "review-model-choice";
const MAX_MESSAGE = 2_000;
const MAX_UNAVAILABLE = 1_000;
const NO_MODEL = "The reviewed run has no model to review with.";
/**
 * Stored as the run's message when the application ended the review and not the person. Recovery
 * writes the one for update as well.
 */
const INTERRUPTED = {
  quit: "Tarnwick quit before this review finished.",
  update: "Tarnwick restarted before this review finished. Run the review again.",
};

/**
 * Reads just the status of a stored summary. A missing or malformed summary fails the parse, so
 * the review does not count as clean.
 */
const summarySchema = z.object({ status: z.string() });

/**
 * The panel's options less what the constructor supplies: it builds changes itself and takes
 * artifacts from the controller. The places are declared anew below with more methods.
 */
type ReviewStageOptions = EngineServices &
  Omit<ReviewPanelOptions, keyof EngineServices | "artifacts" | "changes" | "places"> & {
    /**
     * ReviewFixes gets this same controller, which is why submitReviewFix is listed although this
     * class does not call it.
     */
    controller: Pick<
      Controller,
      "artifacts" | "database" | "files" | "holds" | "runs" | "settings" | "submitReviewFix" | "threads"
    >;
    places: Pick<ThreadPlaces, "current" | "directory" | "target">;
    /** Fails while the engine's program is missing. */
    assertEngine(): void;
    /** The thread can start its next run. */
    kick(threadId: string): void;
    pace?: PanelPace;
  };

/** What the person asks of a review. */
type ReviewRequest = { reviewerKeys: readonly string[]; reviewerModel?: ReviewModelChoice | undefined };

/** Has several reviewers read what a thread changed, each for faults of its own kind, and its agent repair what they find. */
export class LocalReviewStage {
  readonly #options: ReviewStageOptions;
  readonly #changes: ReviewedChanges;
  readonly #panel: ReviewPanel;
  readonly #fixes: ReviewFixes;
  /** By the reviews' runs. */
  readonly #live = new Map<string, LiveReview & { ended: Promise<void> }>();
  /**
   * Aborted by close and never renewed: from then on #whyNot refuses new reviews, and ReviewFixes
   * gives up waiting for its retries.
   */
  readonly #closing = new AbortController();

  constructor(options: ReviewStageOptions) {
    const { controller, log, places } = options;
    this.#options = options;
    // The panel shares this instance, so the check in start and the later capture ask the same
    // object what changed.
    this.#changes = new ReviewedChanges({ files: controller.files, places });
    // The spread comes first, so that the artifacts and changes named here win over options of the
    // same name.
    this.#panel = new ReviewPanel({ ...options, artifacts: controller.artifacts, changes: this.#changes });
    this.#fixes = new ReviewFixes({ controller, closing: this.#closing.signal, log });
  }

  /** Whether a review of the thread can start now, and with what. */
  async nextStep(threadId: string): Promise<ReviewStep> {
    const { controller, gate } = this.#options;
    const { artifacts, database, runs, threads } = controller;
    // Undefined for a thread without runs. The steps below allow for that, and #whyNot then gives
    // the reason.
    const latest = runs.listForThread(threadId).at(-1);
    const reviews = runs.listAllForThread(threadId).filter(({ botSlug }) => botSlug === REVIEW_BOT_SLUG);
    const review = reviews.at(-1);
    const summary = review && artifacts.forRuns([review.id], [REVIEW_ARTIFACTS.summary]).get(review.id)?.[0]?.payload;
    const isClean = summarySchema.safeParse(summary).data?.status === "clean";

    const own = latest ? engineOfRun(database, latest.id) : null;
    const pinned = getCodeReviewModelOverride(threads.get(threadId).runSettings, "reviewer");
    const engine = await reviewerEngine(pinned, own, { gate, log: () => {} });
    const choice = this.#modelChoice();
    // The person's stored choice is resolved like a pinned engine. Without a choice, the engine
    // found above is the one whose availability is checked.
    const chosen = choice ? await reviewerEngine(choice.engineId, own, { gate, log: () => {} }) : engine;
    const { modeSetting, place } = threads.get(threadId);
    // Obstacles of the thread come first, and #whyNoModel runs only when there are none. NO_MODEL
    // stands in when no engine could be resolved.
    const unavailable = this.#whyNot(threadId) ?? (chosen ? await this.#whyNoModel(chosen) : NO_MODEL);
    // A thread counts as reviewed only if its newest review is done, was clean and has the latest
    // run as its parent. Once a later run is the latest, the ids differ and this turns false.
    return {
      busy: this.#isBusy(threadId),
      reviewed: review?.status === "done" && review.parentRunId === latest?.id && isClean,
      running: reviews.findLast(({ status }) => !hasEnded(status))?.id ?? null,
      engine: engine && { ...engine, source: engine.engineId === pinned ? "thread-setting" : "reviewed-run" },
      reviewerModel: choice,
      unavailable: unavailable && cutText(unavailable, MAX_UNAVAILABLE),
      fixesByItself: place === "sandbox" && !isReadOnlyThread(modeSetting),
      reviewers: offeredReviewers().map(
        ({ description, label, recommended, slug }): ReviewerOption => ({ key: slug, label, description, recommended }),
      ),
    };
  }

  /** Keeps the model that the person wants for reviews in all threads; null for none. */
  setModel(reviewerModel: ReviewModelChoice | null): { reviewerModel: ReviewModelChoice | null } {
    this.#options.controller.settings.set(MODEL_SETTING, reviewerModel);
    return { reviewerModel };
  }

  /** Starts a review of what the thread changed, and gives its run. */
  async start(threadId: string, { reviewerKeys, reviewerModel }: ReviewRequest): Promise<{ stageRunId: string }> {
    const { activity, assertEngine, controller, gate, log, places } = this.#options;
    const { database, runs, threads } = controller;
    this.#assertFree(threadId);
    const reviewers = chosenReviewers(reviewerKeys);
    // Never undefined here: #assertFree has just refused a thread without runs, and nothing is
    // awaited in between.
    const { id: reviewedRunId } = runs.listForThread(threadId).at(-1)!;
    const place = await places.current(threadId);
    if (!place)
      throw new ReviewRefused("Send a message first. The thread's workspace copy is made when its first run starts.");
    const nothing = await this.#changes.whyNone(threadId, place);
    if (nothing) throw new ReviewRefused(nothing);
    // The model in the request wins over the one pinned to the thread. The choice kept by setModel
    // is not read here, so a caller who wants it must pass it along.
    const wanted = reviewerModel?.engineId ?? getCodeReviewModelOverride(threads.get(threadId).runSettings, "reviewer");
    const engine = await reviewerEngine(wanted, engineOfRun(database, reviewedRunId), { gate, log });
    const unavailable = engine ? await this.#whyNoModel(engine) : NO_MODEL;
    if (!engine || unavailable) throw new ReviewRefused(unavailable ?? NO_MODEL);
    // Comes before the insert, so that a missing program throws without leaving a run behind.
    assertEngine();

    // Nothing waits from here on, so that no two reviews of a thread start.
    this.#assertFree(threadId);
    // The parent is the run whose work is read. nextStep compares it with the latest run, and a
    // fix takes it as the run to repair.
    const run = runs.insertStage({
      id: randomUUID(),
      threadId,
      parentRunId: reviewedRunId,
      botSlug: REVIEW_BOT_SLUG,
      prompt: "Code review pass 1/1.",
      ...engine,
      status: "running",
    });
    const stop = new AbortController();
    const review = { run, reviewedRunId, place, engine, reviewers, stop, reviewerStops: new Map() };
    // The spread copies the record but not stop and reviewerStops, so an abort through the map
    // reaches the very objects that #drive works with. The promise is kept for close and not
    // awaited here, so start returns while the review goes on.
    this.#live.set(run.id, {
      ...review,
      ended: controller.holds.during(threadId, "review", () => this.#drive(review)),
    });
    activity.change(threadId, run.id);
    return { stageRunId: run.id };
  }

  /** Has the thread's agent repair what the person chose of a review's findings, and gives its run. */
  fix(threadId: string, stageRunId: string, findings: readonly number[]): { runId: string } {
    const review = this.#options.controller.runs.find(stageRunId);
    // An unknown run has no threadId and so fails the first comparison. It gets the same refusal
    // as a review of another thread or a run that is no review. Whether the review is done and has
    // findings is checked by ReviewFixes.
    if (review?.threadId !== threadId || review.botSlug !== REVIEW_BOT_SLUG)
      throw new ReviewRefused("This review is not on this thread.");
    const runId = this.#fixes.fix(review, findings);
    this.#options.activity.change(threadId, stageRunId);
    return { runId };
  }

  /** Stops a review, or one of its reviewers; null for any other run. They end soon after. */
  cancel(runId: string): Promise<{ ok: true }> | null {
    const reviews = [...this.#live.values()];
    const reviewer = reviews.map(({ reviewerStops }) => reviewerStops.get(runId)).find((stop) => stop !== undefined);
    const stop = this.#live.get(runId)?.stop ?? reviewer;
    if (!stop) return null;
    // Aborts without a sentence, so stoppedEnd finds no string as the reason and ends a review as
    // cancelled, not as an error.
    stop.abort();
    return Promise.resolve({ ok: true });
  }

  /** Ends the reviews that the last controller left, and has repaired what earlier ones found. */
  async recover(): Promise<void> {
    const { kick, stages } = this.#options;
    await Promise.all(
      this.#left().map(async (run) => {
        // The end must come before the kick, because the thread waits for the review's run to end.
        await stages.endInterrupted(run, INTERRUPTED.update);
        kick(run.threadId);
      }),
    );
    await this.#fixes.catchUp();
  }

  /** Stops every review, and waits a while for their ends. */
  async close(mode: keyof typeof INTERRUPTED = "quit"): Promise<void> {
    const { stages } = this.#options;
    const message = INTERRUPTED[mode];
    // Must come before the map is copied. The last check in start and its entry in the map have no
    // wait between them, so no review can join after this and miss its abort.
    this.#closing.abort();
    const reviews = [...this.#live.values()];
    // The sentence becomes the abort's reason, which makes stoppedEnd report LOCAL_INTERRUPTED
    // with this message.
    for (const { stop } of reviews) stop.abort(message);
    await inTime(Promise.all(reviews.map(({ ended }) => ended)), QUIT_ENGINE_DRAIN_MS, () => {});
    // Reads storage again after the wait, so that runs whose drive did not end in time are given
    // up with the same message.
    await Promise.all(this.#left().map(({ id }) => stages.abandon(id, message)));
    stages.stop();
  }

  /** Never fails: the review's run has ended then, for the thread waits for it. */
  async #drive(review: LiveReview): Promise<void> {
    const { activity, controller, log, stages } = this.#options;
    const { place, reviewers, run, stop } = review;
    const { id, threadId } = run;
    const { signal } = stop;
    try {
      const reviewerKeys = reviewers.map(({ slug }) => slug);
      const request = { mode: "deep", reviewerKeys, createPr: false, mergeAfterReview: false };
      controller.artifacts.upsert(id, REVIEW_ARTIFACTS.request, request);
      const result = await this.#panel.review(review);
      // Must come before the fix is queued, since ReviewFixes refuses a review whose status is not
      // done.
      await stages.finish(id, "done", null, REVIEW_COMPLETE);
      // In the person's own folder they decide.
      if (result?.status === "findings" && place.place === "sandbox" && !signal.aborted) await this.#fixes.queue(run);
    } catch (error) {
      // A stop is an expected end and is not logged. The code and message worked out below are
      // then unused too, as stoppedEnd supplies its own.
      if (!signal.aborted) log(`Review ${id} failed.`, error);
      const code = error instanceof PanelFailed ? "DEEP_REVIEW_FAILED" : "CODE_REVIEW_FAILED";
      const message = cutText(sentenceOf(error, "The review failed."), MAX_MESSAGE);
      const end = signal.aborted ? stoppedEnd(signal) : { status: "error" as const, event: { code, message } };
      await stages.finish(id, end.status, end.event);
    }
    // Both ways here await the run's finish first, so the entry is gone only after the run has
    // ended, and start has long set it.
    this.#live.delete(id);
    activity.change(threadId, id);
  }

  /** The live runs of reviews that nobody drives. */
  #left(): Run[] {
    // Takes reviewers' runs as well as the review's own, by the prefix of their slugs. A run
    // without a slug matches neither test and drops out.
    const { runs } = this.#options.controller;
    return runs
      .liveStageIds()
      .map((id) => runs.get(id))
      .filter(({ botSlug }) => botSlug === REVIEW_BOT_SLUG || botSlug?.startsWith("review_"));
  }

  #modelChoice(): ReviewModelChoice | null {
    // A stored value that does not fit the schema counts as no choice instead of failing the
    // caller.
    return reviewModelChoiceSchema.safeParse(this.#options.controller.settings.get(MODEL_SETTING)).data ?? null;
  }

  #assertFree(threadId: string): void {
    const reason = this.#whyNot(threadId);
    if (reason) throw new ReviewRefused(reason);
  }

  #whyNot(threadId: string): string | null {
    // Needs no waiting, which lets start repeat it right before the insert. The first reason found
    // wins: an archived thread without runs is reported as archived.
    const { runs, threads } = this.#options.controller;
    if (this.#closing.signal.aborted) return "Tarnwick is closing.";
    if (threads.get(threadId).archivedAt) return "This thread is archived. Restore it to review its changes.";
    if (runs.listForThread(threadId).length === 0) return "Send a message first. There is nothing to review yet.";
    return this.#isBusy(threadId) ? "Wait for current work to finish before reviewing." : null;
  }

  /** Also while the thread's work is being committed: that may change the files which reviewers read. */
  #isBusy(threadId: string): boolean {
    const { holds, runs } = this.#options.controller;
    return runs.hasActive(threadId) || holds.keepsFiles(threadId);
  }

  async #whyNoModel({ engineId }: ReviewerEngine): Promise<string | null> {
    // The gate can say no by its answer or by throwing. Both become a sentence, so that nextStep
    // can show it and start can refuse with it.
    try {
      const answer = await this.#options.gate(engineId);
      return answer.ok ? null : answer.message;
    } catch (error) {
      return sentenceOf(error, "The model is not available.");
    }
  }
}

/** One that runs the changed code is not among them. */
const offeredReviewers = () => predefinedReviewers().filter(({ slug }) => slug !== "review_runtime");

/** In the panel's order, whatever the order of the keys. */
function chosenReviewers(keys: readonly string[]): PredefinedReviewer[] {
  const offered = offeredReviewers();
  // Checked against the offered ones, so review_runtime is refused as unknown like a misspelt key.
  const unknown = keys.filter((key) => !offered.some(({ slug }) => slug === key));
  if (unknown.length > 0) throw new ReviewRefused(`Unknown reviewers: ${unknown.join(", ")}.`);
  // Filters the offered list and not the keys: with a, b and c on offer, the keys c, a, a give a
  // and c, each once.
  return offered.filter(({ slug }) => keys.includes(slug));
}
