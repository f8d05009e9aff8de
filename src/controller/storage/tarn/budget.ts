import type { RunStatus } from "#ipc/runs.ts";
import type { TarnAutonomyView } from "#ipc/tarn-autonomy.ts";
import { MOCK_PREFIX } from "#shared/engines/engine-id.ts";
import { OWN_SERVER_ENGINE_PREFIX } from "#shared/engines/own-server-model.ts";
import { LOCAL_MODEL_ENGINE_PREFIX } from "#shared/engines/public-engine-id.ts";
import type { Connection } from "../connection.ts";
import type { Database } from "../database.ts";
import { IS_LIVE_GOAL } from "../goals/goal-rows.ts";
import { IS_LIVE } from "../runs/run-kinds.ts";
import type { AutonomySettings } from "./autonomy-settings.ts";
import type { TarnClock } from "./clock.ts";
import { isKept } from "./workstreams.ts";

export type TarnBudget = TarnAutonomyView["status"]["spend24h"];

type RunRef = { id: string; engineId: string | null; model: string | null; status: RunStatus };

/** Tells what runs cost. */
export type RunPrices = {
  /** What the person pays for each run, or has paid so far. */
  costsForRuns(runs: readonly RunRef[]): Map<string, { billableCost?: number | null | undefined }>;
  /** What the runs' calls are worth, also where a subscription covers them. */
  effectiveForRuns(runIds: readonly string[]): Map<string, { costUsd: number; unknownCosts: number }>;
};

/** Models that nobody sells. */
const FREE_ENGINES = [LOCAL_MODEL_ENGINE_PREFIX, OWN_SERVER_ENGINE_PREFIX, MOCK_PREFIX, "ollama:"];

type TrackedRun = RunRef & {
  threadId: string;
  /** When it started, or was submitted. */
  since: string;
  wasDispatched: 0 | 1;
  /** Of a turn, not of a worker or a specialist. */
  isOwn: 0 | 1;
};

const RUN = `
  runs.id, runs.engine_id AS engineId, runs.model, runs.status, runs.thread_id AS threadId,
  ifnull(runs.started_at, runs.submitted_at) AS since, runs.engine_dispatch_key IS NOT NULL AS wasDispatched`;

type BudgetOptions = { database: Database; prices: RunPrices; settings: AutonomySettings; clock: TarnClock };

/** What the work that Tarn caused has cost within 24 hours, and what it may still cost. */
export class TarnAutonomyBudget {
  readonly #options: BudgetOptions;
  readonly #sqlite: Connection;
  /** The highest cost that was seen for each run: what was spent stays spent when a price drops. */
  readonly #costs = new Map<string, number>();

  constructor(options: BudgetOptions) {
    this.#options = options;
    this.#sqlite = options.database.sqlite;
  }

  budget(scopeKey: string): TarnBudget {
    const runs = this.#tracked(scopeKey);
    const unknown = this.#look(runs);
    const [from, to] = this.#options.clock.lastDay();
    const recent = runs.filter(({ since }) => since >= from && since <= to);
    const totalUsd = this.#sum(recent);
    const reservedUsd = this.#reserved(scopeKey, runs);
    const { totalDailySpendCapUsd } = this.#options.settings.settings(scopeKey);
    return {
      ownUsd: this.#sum(recent.filter(({ isOwn }) => isOwn)),
      totalUsd,
      reservedUsd,
      remainingUsd: Math.max(0, totalDailySpendCapUsd - totalUsd - reservedUsd),
      unknownCosts: recent.filter(({ id }) => unknown.has(id)).length,
    };
  }

  /** What the thread's runs since then have cost. */
  threadSpend(threadId: string, since: string): number {
    const runs = this.#sqlite
      .prepare(`SELECT ${RUN} FROM runs WHERE thread_id = ? AND ifnull(started_at, submitted_at) >= ?`)
      .all(threadId, since) as TrackedRun[];
    this.#look(runs);
    return this.#sum(runs);
  }

  /** What each of the runs has cost, as far as anything is known of it. */
  costsOfRuns(runIds: readonly string[]): ReadonlyMap<string, number> {
    const runs = this.#sqlite
      .prepare(`SELECT ${RUN} FROM runs WHERE id IN (SELECT value FROM json_each(?))`)
      .all(JSON.stringify(runIds)) as TrackedRun[];
    this.#look(runs);
    return this.#costs;
  }

  /**
   * The runs of turns, workers and summoned specialists within 24 hours, and all of the workers that may still spend. Older
   * ones count for nothing, and there are ever more of them.
   */
  #tracked(scopeKey: string): TrackedRun[] {
    const [dayAgo] = this.#options.clock.lastDay();
    return this.#sqlite
      .prepare(
        `WITH own AS (SELECT thread_id FROM tarn_turns WHERE scope_key = :scopeKey AND thread_id IS NOT NULL),
           live AS (
             SELECT thread_id FROM tarn_workstreams
             WHERE scope_key = :scopeKey AND goal_id IN (SELECT id FROM thread_goals WHERE ${IS_LIVE_GOAL})),
           caused AS (
             SELECT thread_id FROM own
             UNION SELECT thread_id FROM tarn_workstreams WHERE scope_key = :scopeKey
             UNION SELECT thread_id FROM forum_mentions
               WHERE topic_id = (SELECT topic_id FROM tarn_scopes WHERE scope_key = :scopeKey) AND thread_id IS NOT NULL)
         SELECT ${RUN}, thread_id IN own AS isOwn FROM runs
         WHERE thread_id IN caused AND (ifnull(started_at, submitted_at) >= :dayAgo OR thread_id IN live)`,
      )
      .all({ scopeKey, dayAgo }) as TrackedRun[];
  }

  /** Looks up what the runs cost by now, and gives those of which nobody can tell. */
  #look(runs: readonly TrackedRun[]): Set<string> {
    const { prices } = this.#options;
    const paid = prices.costsForRuns(runs);
    const effective = prices.effectiveForRuns(runs.map(({ id }) => id));
    const unknown = new Set<string>();
    for (const { id, engineId, status, wasDispatched } of runs) {
      const receipts = effective.get(id);
      if (receipts || paid.has(id))
        this.#costs.set(
          id,
          Math.max(this.#costs.get(id) ?? 0, paid.get(id)?.billableCost ?? 0, receipts?.costUsd ?? 0),
        );
      const isFree = FREE_ENGINES.some((prefix) => engineId?.startsWith(prefix));
      // Each call is on record before the model is asked, so one that ended otherwise cost nothing.
      const isSilent = !receipts && wasDispatched === 1 && status === "done" && !isFree;
      if (receipts?.unknownCosts || isSilent) unknown.add(id);
    }
    return unknown;
  }

  /** What live workers may still spend. One that the person stopped or archived, and which does nothing, holds no money. */
  #reserved(scopeKey: string, runs: readonly TrackedRun[]): number {
    const spent = Map.groupBy(runs, ({ threadId }) => threadId);
    const contracts = this.#sqlite
      .prepare(
        `SELECT goal.thread_id AS threadId, goal.budget_usd AS budgetUsd
         FROM tarn_workstreams JOIN (SELECT * FROM thread_goals WHERE ${IS_LIVE_GOAL}) AS goal ON goal.id = goal_id
         WHERE scope_key = ? AND ${IS_KEPT_WORKER}`,
      )
      .all(scopeKey) as { threadId: string; budgetUsd: number | null }[];
    return contracts.reduce(
      (sum, { threadId, budgetUsd }) => sum + Math.max(0, (budgetUsd ?? 0) - this.#sum(spent.get(threadId) ?? [])),
      0,
    );
  }

  #sum(runs: readonly { id: string }[]): number {
    return runs.reduce((sum, { id }) => sum + (this.#costs.get(id) ?? 0), 0);
  }
}

/** Of a row of `tarn_workstreams`: its thread works. */
export const IS_WORKER_AT_WORK = `EXISTS (SELECT 1 FROM runs WHERE thread_id = tarn_workstreams.thread_id AND ${IS_LIVE})`;
/** Its thread works, or the person has neither stopped it nor put it away. */
const IS_KEPT_WORKER = `(${IS_WORKER_AT_WORK} OR stopped = 0 AND ${isKept("tarn_workstreams")})`;
