import type { Connection } from "../connection.ts";
import type { Database } from "../database.ts";
import type { AutonomySettings } from "./autonomy-settings.ts";
import { IS_WORKER_AT_WORK, type TarnAutonomyBudget, type TarnBudget } from "./budget.ts";
import type { RunningCycle, TarnCycles } from "./cycles.ts";
import { TarnRefused } from "./refused.ts";
import type { TarnTurn, TurnOrigin } from "./turn-queue.ts";
import { IS_AFTER_WORK, isKept } from "./workstreams.ts";

/** Less does not pay for a review. */
const LEAST_REMAINING_USD = 0.1;

type AdmissionOptions = {
  database: Database;
  settings: AutonomySettings;
  cycles: TarnCycles;
  budget: TarnAutonomyBudget;
};

/** Says whether Tarn may go on: with a new review, with an action, and with each run before it starts. */
export class TarnAdmission {
  readonly #options: AdmissionOptions;
  readonly #sqlite: Connection;

  constructor(options: AdmissionOptions) {
    this.#options = options;
    this.#sqlite = options.database.sqlite;
  }

  /** How many workers hold one of the scope's places: those that wait for their review, and those at work. */
  inFlight(scopeKey: string): number {
    const row = this.#sqlite
      .prepare(
        `SELECT count(*) AS count FROM tarn_workstreams WHERE scope_key = ? AND (${IS_WORKER_AT_WORK} OR
           stopped = 0 AND review_state = 'open' AND ${isKept("tarn_workstreams")})`,
      )
      .get(scopeKey);
    return row!["count"] as number;
  }

  /** Why no new review may start for this reason now, or null. What the person asks for with "Run now" may always. */
  assertCycleAllowed(scopeKey: string, origin: TurnOrigin, manual = origin === "manual"): string | null {
    const { budget, cycles, settings } = this.#options;
    const { state, dailySpendCapUsd, totalDailySpendCapUsd } = settings.settings(scopeKey);
    if (state === "paused") return "Tarn is paused. Pending direction and results are preserved.";
    if (state === "disabled") return "Tarn is disabled. Enable it to continue.";
    if (manual) return null;
    const { automatic, automaticLimit, human, humanLimit } = cycles.counts(scopeKey);
    if (origin === "human") {
      if (human >= humanLimit)
        return "The rolling 24-hour allowance of 50 human-triggered reviews has been reached. Your message is still pending.";
    } else if (automatic >= automaticLimit) {
      return "The rolling 24-hour allowance of 20 automatic reviews has been reached. Pending work is preserved.";
    }
    const { ownUsd, remainingUsd, unknownCosts } = budget.budget(scopeKey);
    if (unknownCosts > 0)
      return "Recorded usage has unknown prices. Refresh the price catalog before starting another automatic review.";
    if (ownUsd >= dailySpendCapUsd)
      return `The review allowance of $${dailySpendCapUsd.toFixed(2)} for the rolling 24 hours has been reached.`;
    if (remainingUsd < LEAST_REMAINING_USD)
      return `The total work allowance of $${totalDailySpendCapUsd.toFixed(2)} is spent or reserved.`;
    return null;
  }

  /** Refuses a turn to start or steer work while the person wants none, or has changed what it works under. */
  assertMutationAllowed({ scopeKey, autonomyRevision }: Pick<TarnTurn, "scopeKey" | "autonomyRevision">): void {
    const { settings } = this.#options;
    if (settings.settings(scopeKey).state !== "active")
      throw new TarnRefused("Tarn is paused or disabled. Resume it before starting or steering work.");
    if (autonomyRevision !== null && autonomyRevision !== settings.revision(scopeKey))
      throw new TarnRefused(
        "Tarn direction or permissions changed during this review. A fresh review must read the new settings before starting or steering work.",
      );
  }

  /** Refuses a run that Tarn caused and may not go on with. Every run passes here before it starts. */
  assertCanStart(run: { id: string; threadId: string }): void {
    const { cycles } = this.#options;
    const cycle = cycles.cycleForRun(run.id);
    const reason = cycle ? this.#whyNotReview(cycle) : this.#whyNotWork(run);
    if (reason === null) return;
    // A review that was not let in has not failed: its messages wait until it may go on.
    if (cycle) cycles.hold(cycle.id, reason);
    throw new TarnRefused(reason);
  }

  #whyNotReview({ scopeKey, origin, settingsRevision, startedAt }: RunningCycle): string | null {
    const { budget, cycles, settings } = this.#options;
    const { state, dailySpendCapUsd } = settings.settings(scopeKey);
    if (state === "paused") return "Tarn is paused. Pending work is preserved.";
    if (state === "disabled") return "Tarn is disabled.";
    if (settingsRevision !== settings.revision(scopeKey))
      return "Tarn direction or permissions changed while this review was queued. Pending work is preserved.";
    if (origin === "manual") return null;
    const { automatic, automaticLimit, human, humanLimit } = cycles.counts(scopeKey);
    const own = startedAt ? 1 : 0;
    if (origin === "human" ? human - own >= humanLimit : automatic - own >= automaticLimit)
      return "The rolling 24-hour review cycle allowance has been reached. Pending work is preserved.";
    const { ownUsd, remainingUsd, unknownCosts } = budget.budget(scopeKey);
    if (unknownCosts > 0 || ownUsd >= dailySpendCapUsd || remainingUsd < LEAST_REMAINING_USD)
      return "The Tarn review or total work allowance is spent, reserved, or has unknown prices. Pending work is preserved.";
    return null;
  }

  /**
   * What the person goes on with in a thread whose work was reviewed or stopped is their own; the wake-ups by which the worker
   * goes on are not, however many of them follow each other.
   */
  #whyNotWork({ id, threadId }: { id: string; threadId: string }): string | null {
    const { budget, settings } = this.#options;
    if (this.#isCalledOff({ id, threadId })) return "This work was stopped.";
    const worker = this.#sqlite
      .prepare(
        `WITH RECURSIVE cause(id) AS (
           SELECT :id UNION
           SELECT replaces FROM runs JOIN cause USING (id) WHERE replaces IS NOT NULL UNION
           SELECT created_by_run_id FROM thread_wakeups JOIN cause ON last_run_id = cause.id WHERE thread_id = :threadId)
         SELECT scope_key AS scopeKey, iif(${IS_AFTER_WORK}, NULL, goal.budget_usd) AS budgetUsd,
           goal.started_at AS startedAt
         FROM tarn_workstreams AS worker JOIN runs ON runs.id = :id LEFT JOIN thread_goals AS goal ON goal.id = goal_id
         WHERE worker.thread_id = :threadId AND (stopped = 0 AND review_state = 'open' OR runs.purpose = 'wakeup' AND NOT EXISTS (
           SELECT 1 FROM runs AS asked WHERE id IN cause AND purpose = 'prompt'
             AND submitted_at > coalesce(worker.resolved_at, worker.dismissed_at, user_stopped_at, goal.ended_at)))`,
      )
      .get({ id, threadId }) as { scopeKey: string; budgetUsd: number | null; startedAt: string } | undefined;
    if (!worker) return null;
    const { totalUsd, unknownCosts }: TarnBudget = budget.budget(worker.scopeKey);
    if (unknownCosts > 0 || totalUsd >= settings.settings(worker.scopeKey).totalDailySpendCapUsd)
      return "The total Tarn work allowance has been reached or has unknown prices.";
    const { budgetUsd, startedAt } = worker;
    return budgetUsd !== null && budget.threadSpend(threadId, startedAt) >= budgetUsd
      ? "This worker contract has reached its work allowance."
      : null;
  }

  /** Whether the run waited when its work was called off. The application may have ended before it was cancelled. */
  #isCalledOff(run: { id: string; threadId: string }): boolean {
    const calledOff = this.#sqlite.prepare(
      `SELECT 1 FROM tarn_workstreams AS worker JOIN runs USING (thread_id)
       WHERE worker.thread_id = :threadId AND runs.id = :id AND runs.purpose IN ('tarn-work', 'goal-turn', 'wakeup')
         AND runs.submitted_at <= ifnull(user_stopped_at, dismissed_at)`,
    );
    return calledOff.get(run) !== undefined;
  }
}
