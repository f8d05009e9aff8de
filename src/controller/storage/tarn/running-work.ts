import { TARN_ALLOWANCE_SPENT } from "#shared/product/tarn-allowance.ts";
import type { Connection } from "../connection.ts";
import type { Database } from "../database.ts";
import { IS_LIVE } from "../runs/run-kinds.ts";
import type { AutonomySettings } from "./autonomy-settings.ts";
import type { TarnAutonomyBudget } from "./budget.ts";
import type { TarnClock } from "./clock.ts";
import type { RunningCycle, TarnCycles } from "./cycles.ts";

/** A turn may always cost this much: one that is about to answer is worth more than the rest of an allowance. */
const LEAST_TURN_USD = 1;
/** A turn waits for nobody. One that takes longer goes in circles or hangs, and nobody may be able to tell what it costs. */
const LONGEST_TURN_MS = 60 * 60_000;
/** Looks come every few seconds. Where more time than this lies between two of them, the machine slept. */
const LONGEST_GAP_MS = 60_000;

export type CalledOff = { runId: string; reason?: string };

type RunningWorkOptions = {
  database: Database;
  settings: AutonomySettings;
  cycles: TarnCycles;
  budget: TarnAutonomyBudget;
  clock: TarnClock;
};

/** Of a turn. It may still wait for its start. */
type TurnRun = { id: string; hasStarted: 0 | 1 };

/** Looks at what is under way: a model that comes to no end must neither outlast a pause nor spend without end. */
export class RunningWork {
  readonly #options: RunningWorkOptions;
  readonly #sqlite: Connection;
  /** How long each turn has worked, in milliseconds. Nobody works while a laptop is closed. */
  #worked = new Map<string, number>();
  #lookedAt = 0;

  constructor(options: RunningWorkOptions) {
    this.#options = options;
    this.#sqlite = options.database.sqlite;
  }

  /** Calls off the runs that may not go on. They are the caller's to cancel, and workers to tell the reason. */
  callOff(): CalledOff[] {
    const turns = this.#sqlite
      .prepare(
        `SELECT runs.id, started_at IS NOT NULL AS hasStarted FROM tarn_turns AS turn JOIN runs ON runs.id = run_id
         WHERE turn.status = 'running' AND runs.${IS_LIVE}`,
      )
      .all() as TurnRun[];
    this.#countTime(turns);
    return [
      ...turns.filter((run) => this.#callsOffTurn(run)).map(({ id }) => ({ runId: id })),
      ...this.#overspentWorkers().map((runId) => ({ runId, reason: TARN_ALLOWANCE_SPENT })),
    ];
  }

  #countTime(turns: readonly TurnRun[]): void {
    const now = Date.parse(this.#options.clock.instant());
    const passed = Math.min(Math.max(0, now - this.#lookedAt), LONGEST_GAP_MS);
    const started = turns.filter(({ hasStarted }) => hasStarted);
    this.#worked = new Map(
      started.map(({ id }) => {
        const before = this.#worked.get(id);
        return [id, before === undefined ? 0 : before + passed];
      }),
    );
    this.#lookedAt = now;
  }

  #callsOffTurn(run: TurnRun): boolean {
    const { cycles, settings } = this.#options;
    const cycle = cycles.cycleForRun(run.id);
    if (!cycle) return false;
    if (settings.settings(cycle.scopeKey).state !== "active") {
      // It has not failed: what it was for is taken up when the person lets Tarn go on.
      cycles.hold(cycle.id, "You paused Tarn or turned it off. Pending work is preserved.");
      return true;
    }
    const problem = this.#problemOf(cycle, run);
    if (problem !== null) cycles.note(cycle.id, problem);
    return problem !== null;
  }

  #problemOf(cycle: RunningCycle, { id }: TurnRun): string | null {
    const { budget } = this.#options;
    const cost = budget.costsOfRuns([id]).get(id) ?? 0;
    if (cost >= LEAST_TURN_USD && this.#isOverspent(cycle, cost))
      return `Tarn was stopped: this reply alone had cost $${cost.toFixed(2)} without an end, and the allowance is used up.`;
    const isLate = (this.#worked.get(id) ?? 0) > LONGEST_TURN_MS;
    return isLate ? "Tarn was stopped: it had worked on this reply for an hour without an end." : null;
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
}
