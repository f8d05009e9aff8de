import { z } from "zod";
import { buildReviewFixPrompt } from "#lib/agent-runs/code-review-stage/fix-prompt.ts";
import { isReadOnlyThread } from "#lib/agent-runs/mode-resolution.ts";
import type { Log } from "#lib/log.ts";
import { hasEnded } from "#shared/product/run-status.ts";
import { Refusal } from "#shared/refusal.ts";
import { chosenFindings } from "#shared/review/review-text.ts";
import { sleep } from "#shared/waiting.ts";
import type { Controller } from "../../facade/controller.ts";
import { reviewFixRunId } from "../../storage/runs/derived-run-ids.ts";
import type { Run } from "../../storage/runs/run.ts";
import { REVIEW_ARTIFACTS, REVIEW_BOT_SLUG } from "./live-review.ts";
import { ReviewRefused } from "./review-refused.ts";
import { engineOfRun } from "./reviewer-engine.ts";

const RETRY_MS = [1_000, 2_000];
const CATCH_UP_MS = 24 * 3_600_000;

const COULD_NOT_START = "could_not_start";

const resultSchema = z.object({ status: z.literal("findings"), text: z.string().trim().min(1) });

type ReviewFixesOptions = {
  controller: Pick<Controller, "artifacts" | "database" | "runs" | "submitReviewFix" | "threads">;
  /** Aborts when the application closes. */
  closing: AbortSignal;
  log: Log;
};

/** Has a thread's agent repair what the review of its work found. */
export class ReviewFixes {
  readonly #options: ReviewFixesOptions;

  constructor(options: ReviewFixesOptions) {
    this.#options = options;
  }

  /** Queues the fix of a review, once however often this is asked. Never fails: until the next start tries again, the person can. */
  async queue(review: Run): Promise<void> {
    const { closing, controller, log } = this.#options;
    for (const retryMs of [...RETRY_MS, null]) {
      try {
        return this.#queue(review);
      } catch (error) {
        log(`Could not queue the fix for review ${review.id}.`, error);
        if (retryMs === null || error instanceof Refusal) break;
        await sleep(retryMs, closing);
        if (closing.aborted) return;
      }
    }
    try {
      controller.artifacts.upsert(review.id, REVIEW_ARTIFACTS.fixSkipped, { reason: COULD_NOT_START });
    } catch (error) {
      log(`Could not offer the fix of review ${review.id} to the person.`, error);
    }
  }

  /** Queues what reviews of the last day found when there was no time for it. */
  async catchUp(): Promise<void> {
    for (const review of this.#forgotten()) await this.queue(review);
  }

  #queue(review: Run): void {
    const { artifacts, threads } = this.#options.controller;
    if (isReadOnlyThread(threads.get(review.threadId).modeSetting))
      artifacts.upsert(review.id, REVIEW_ARTIFACTS.fixSkipped, { reason: "thread_pinned_asking" });
    else this.#fix(review, { unasked: true });
  }

  /** Queues the fix of all findings, or of those at these places, and gives its run. A review that has one keeps it. */
  fix(review: Run, chosen?: readonly number[]): string {
    return this.#fix(review, { unasked: false, chosen });
  }

  #fix(
    { id, parentRunId }: Run,
    { chosen, unasked }: { unasked: boolean; chosen?: readonly number[] | undefined },
  ): string {
    const { controller } = this.#options;
    const { artifacts, database, runs } = controller;
    const queued = runs.latestFor(reviewFixRunId(id));
    // One that ended before its work was done can be asked for again.
    if (queued && (queued.status === "done" || !hasEnded(queued.status))) return queued.id;
    const stored = artifacts.forRuns([id], [REVIEW_ARTIFACTS.result]).get(id)?.[0]?.payload;
    const result = resultSchema.safeParse(stored).data;
    const text = result && chosen ? chosenFindings(result.text, chosen) : result?.text;
    if (runs.get(id).status !== "done" || !text) throw new ReviewRefused("This review has no findings to fix.");
    const reviewedRunId = parentRunId!;
    // Another model may have reviewed the work, but whoever did it repairs it.
    const engineId = engineOfRun(database, reviewedRunId)?.engineId ?? engineOfRun(database, id)?.engineId;
    const prompt = buildReviewFixPrompt(text);
    const again = queued && { runId: runs.newId(), replaces: queued.id };
    const run = controller.submitReviewFix({
      ...(again ?? { runId: reviewFixRunId(id) }),
      reviewedRunId,
      engineId,
      prompt,
      unasked,
    });
    const fix = { runId: run.id, queuedAt: run.submittedAt, ...(chosen && { findings: chosen }) };
    artifacts.upsert(id, REVIEW_ARTIFACTS.fix, fix);
    return run.id;
  }

  /** Reviews of threads with a copy, since in the person's own folder no fix begins by itself. */
  #forgotten(): Run[] {
    const { database, runs } = this.#options.controller;
    const { fix, fixSkipped, result } = REVIEW_ARTIFACTS;
    return database.sqlite
      .prepare(
        `SELECT runs.id FROM runs JOIN threads ON threads.id = runs.thread_id
         WHERE parent_run_id > '' AND bot_slug = '${REVIEW_BOT_SLUG}' AND status = 'done' AND ended_at >= ?
           AND threads.place = 'sandbox' AND threads.archived_at IS NULL
           AND EXISTS (SELECT 1 FROM run_artifacts WHERE run_id = runs.id AND kind = '${result}'
             AND payload_json ->> '$.status' = 'findings')
           AND NOT EXISTS (SELECT 1 FROM run_artifacts WHERE run_id = runs.id AND (kind = '${fix}'
             OR kind = '${fixSkipped}' AND payload_json ->> '$.reason' <> '${COULD_NOT_START}'))
         ORDER BY ended_at`,
      )
      .all(new Date(Date.now() - CATCH_UP_MS).toISOString())
      .map(({ id }) => runs.get(id as string));
  }
}
