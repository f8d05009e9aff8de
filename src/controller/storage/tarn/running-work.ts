import type { Connection } from "../connection.ts";
import type { Database } from "../database.ts";
import { IS_LIVE } from "../runs/run-kinds.ts";
import type { AutonomySettings } from "./autonomy-settings.ts";
import type { TarnAutonomyBudget } from "./budget.ts";
import type { RunningCycle, TarnCycles } from "./cycles.ts";

/** A turn may always cost this much: one that is about to answer is worth more than the rest of an allowance. */
const LEAST_TURN_USD = 1;

type RunningWorkOptions = {
  database: Database;
  settings: AutonomySettings;
  cycles: TarnCycles;
  budget: TarnAutonomyBudget;
};

/** Looks at what is under way: a model that comes to no end must neither outlast a pause nor spend without end. */
export class RunningWork {
  readonly #options: RunningWorkOptions;
  readonly #sqlite: Connection;

  constructor(options: RunningWorkOptions) {
    this.#options = options;
    this.#sqlite = options.database.sqlite;
  }

  /** Calls off the runs that may not go on. They are the caller's to cancel. */
  callOff(): string[] {
    const turns = this.#runIds(
      `SELECT run_id AS id FROM tarn_turns
       WHERE status = 'running' AND run_id IN (SELECT id FROM runs WHERE ${IS_LIVE})`,
    );
    return [...turns.filter((runId) => this.#callsOffTurn(runId)), ...this.#overspentWorkers()];
  }

  #callsOffTurn(runId: string): boolean {
    const { cycles, settings } = this.#options;
    const cycle = cycles.cycleForRun(runId);
    if (!cycle) return false;
    if (settings.settings(cycle.scopeKey).state !== "active") {
      // It has not failed: what it was for is taken up when the person lets Tarn go on.
      cycles.hold(cycle.id, "You paused Tarn or turned it off. Pending work is preserved.");
      return true;
    }
    const cost = this.#options.budget.costsOfRuns([runId]).get(runId) ?? 0;
    if (cost < LEAST_TURN_USD || !this.#isOverspent(cycle, cost)) return false;
    cycles.note(
      cycle.id,
      `Tarn was stopped: this reply alone had cost $${cost.toFixed(2)} without an end, and the allowance is used up.`,
    );
    return true;
  }

  /** "Run now" goes beyond the allowances, but not by more than one of them. */
  #isOverspent({ origin, scopeKey }: RunningCycle, cost: number): boolean {
    const { budget, settings } = this.#options;
    const { dailySpendCapUsd, totalDailySpendCapUsd } = settings.settings(scopeKey);
    if (origin === "manual") return cost >= dailySpendCapUsd;
    const { ownUsd, totalUsd } = budget.budget(scopeKey);
    return ownUsd >= dailySpendCapUsd || totalUsd >= totalDailySpendCapUsd;
  }

  /** Workers may finish beyond their own allowance, but not beyond that of all work. */
  #overspentWorkers(): string[] {
    const { budget, settings } = this.#options;
    const workers = this.#sqlite
      .prepare(
        `SELECT worker.scope_key AS scopeKey, runs.id FROM tarn_workstreams AS worker JOIN runs USING (thread_id)
         WHERE stopped = 0 AND review_state = 'open' AND parent_run_id IS NULL AND bot_slug IS NULL
           AND status = 'running' AND pending_attention IS NULL`,
      )
      .all() as { scopeKey: string; id: string }[];
    const isOverspent = (scopeKey: string) =>
      budget.budget(scopeKey).totalUsd >= settings.settings(scopeKey).totalDailySpendCapUsd;
    return [...Map.groupBy(workers, ({ scopeKey }) => scopeKey)].flatMap(([scopeKey, ofScope]) =>
      isOverspent(scopeKey) ? ofScope.map(({ id }) => id) : [],
    );
  }

  #runIds(query: string): string[] {
    return this.#sqlite
      .prepare(query)
      .all()
      .map(({ id }) => id as string);
  }
}
