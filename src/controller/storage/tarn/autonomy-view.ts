/*
 * Gathers what is known of one scope into a single view: its settings, the status columns of its
 * tarn_autonomy row, and figures computed at the time of the call. The counts, the budget and the
 * recent cycles come from the collaborators handed in, while the status columns and the waiting
 * events are read here by SQL. The parts are read one after the other without a transaction of
 * their own.
 */
import type { TarnScope } from "#ipc/tarn.ts";
import type { TarnAutonomyView } from "#ipc/tarn-autonomy.ts";
import type { Connection } from "../connection.ts";
import type { Database } from "../database.ts";
import type { TarnAdmission } from "./admission.ts";
import type { AutonomySettings } from "./autonomy-settings.ts";
import type { TarnAutonomyBudget } from "./budget.ts";
import type { TarnCycles } from "./cycles.ts";
import type { TarnScopes } from "./scopes.ts";
import type { TurnQueue } from "./turn-queue.ts";

type Status = TarnAutonomyView["status"];
/**
 * The column aliases in #status must match these names, since the row is cast without a check.
 */
type StatusRow = Pick<Status, "nextWakeAt" | "lastCycleAt" | "blockedReason" | "lastRunOutcome" | "lastRunReason">;

/**
 * Shown for a scope that has no row in tarn_autonomy yet.
 */
const NOTHING_YET: StatusRow = {
  nextWakeAt: null,
  lastCycleAt: null,
  blockedReason: null,
  lastRunOutcome: null,
  lastRunReason: null,
};

type AutonomyViewOptions = {
  database: Database;
  scopes: TarnScopes;
  turns: TurnQueue;
  settings: AutonomySettings;
  cycles: TarnCycles;
  admission: TarnAdmission;
  budget: TarnAutonomyBudget;
};

/** Shows what Tarn may do in a scope, what it did there, and why it waits. */
export class AutonomyViews {
  readonly #options: AutonomyViewOptions;
  readonly #sqlite: Connection;

  constructor(options: AutonomyViewOptions) {
    this.#options = options;
    this.#sqlite = options.database.sqlite;
  }

  /**
   * Waiting turns and waiting events are added up into one number, and each recent cycle is joined
   * with its summary and cost through its run, whose id is left out of the result.
   */
  view(scope: TarnScope): TarnAutonomyView {
    const { admission, budget, cycles, scopes, settings, turns } = this.#options;
    scopes.scope(scope);
    const scopeKey = scopes.key(scope);
    const spend24h = budget.budget(scopeKey);
    const recent = cycles.recent(scopeKey);
    // Cycles without a run are dropped here, so the costs of the rest are fetched in one call. A
    // cycle that finds no cost in the map shows null, which is not the same as zero.
    const costs = budget.costsOfRuns(recent.flatMap(({ runId }) => runId ?? []));
    return {
      settings: settings.settings(scopeKey),
      status: {
        ...this.#status(scopeKey),
        pendingEvents: turns.countPending(scopeKey) + this.#pendingEvents(scopeKey),
        cycles24h: cycles.counts(scopeKey),
        spend24h,
        inFlight: admission.inFlight(scopeKey),
        recentCycles: recent.map(({ runId, ...cycle }) => ({
          ...cycle,
          summary: cycles.cycleSummary(runId),
          spendUsd: costs.get(runId ?? "") ?? null,
        })),
      },
    };
  }

  #status(scopeKey: string): StatusRow {
    const row = this.#sqlite
      .prepare(
        `SELECT next_wake_at AS nextWakeAt, last_cycle_at AS lastCycleAt, blocked_reason AS blockedReason,
           last_run_outcome AS lastRunOutcome, last_run_reason AS lastRunReason
         FROM tarn_autonomy WHERE scope_key = ?`,
      )
      .get(scopeKey);
    return (row as StatusRow | undefined) ?? NOTHING_YET;
  }

  /**
   * An event that has a turn is left out, so that it is not counted again beside the turns that
   * countPending adds.
   */
  #pendingEvents(scopeKey: string): number {
    const row = this.#sqlite
      .prepare(
        `SELECT count(*) AS count FROM tarn_autonomy_events
         WHERE scope_key = ? AND turn_id IS NULL AND consumed_at IS NULL`,
      )
      .get(scopeKey);
    return row!["count"] as number;
  }
}
