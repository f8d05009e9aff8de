/*
 * Turns a running turn's request for work into a contract: a goal with criteria, a budget and a
 * turn limit, tied to the worker's thread by a row in tarn_workstreams. Registering checks the
 * calling turn first, then the cap on work, then the money, and relies on the caller's transaction
 * to undo earlier writes when a later check refuses. Lookups and stopping work on those same rows.
 */
import { randomUUID } from "node:crypto";
import type { TarnWorkerCriterion } from "#lib/mcp/tools/coordination.ts";
import { cutText } from "#shared/cut-text.ts";
import { WORK_CRITERION_MAX_CHARS } from "#shared/goals/criteria.ts";
import type { Connection } from "../connection.ts";
import type { Database } from "../database.ts";
import type { LocalGoals } from "../goals/goals.ts";
import type { Runs } from "../runs/runs.ts";
import type { LocalThreadWakeups } from "../thread-wakeups.ts";
import type { Threads } from "../threads/threads.ts";
import type { LocalTarnAutonomy } from "./autonomy.ts";
import type { TarnClock } from "./clock.ts";
import type { LocalTarn } from "./local-tarn.ts";
import { TarnRefused } from "./refused.ts";
import type { Workstream } from "./workstreams.ts";
import { selectWorkstreams } from "./workstreams.ts";

const USUAL_ALLOWANCE_USD = 10;
/**
 * Holds for a requested budget as well as for the default one.
 */
const LEAST_ALLOWANCE_USD = 0.5;
const MOST_TURNS = 4;
const MOST_BY_GUIDED_TURN = 2;

/** The thread that a turn commissions. */
export type Commission = {
  /** The turn's run. */
  callerRunId: string;
  threadId: string;
  title: string;
  prompt: string;
  /**
   * Registering does not look for an earlier commission with this key; ofRequestKey does, within
   * one scope.
   */
  requestKey: string;
  requestHash: string;
  /**
   * Without any, the prompt, cut to the permitted length, becomes the single criterion.
   */
  acceptanceCriteria?: TarnWorkerCriterion[] | undefined;
  budgetUsd?: number | undefined;
};

export type WorkerContractsOptions = {
  database: Database;
  autonomy: LocalTarnAutonomy;
  tarn: LocalTarn;
  goals: LocalGoals;
  runs: Runs;
  threads: Threads;
  wakeups: LocalThreadWakeups;
  clock: TarnClock;
};

/** The threads that Tarn commissioned, each under a contract: a goal, its criteria, and the money for it. */
export class WorkerContracts {
  readonly #options: WorkerContractsOptions;
  readonly #sqlite: Connection;

  constructor(options: WorkerContractsOptions) {
    this.#options = options;
    this.#sqlite = options.database.sqlite;
  }

  ofThread(threadId: string): Workstream | null {
    return selectWorkstreams(this.#sqlite, "thread_id = ?", threadId)[0] ?? null;
  }

  /** What the same request commissioned before. */
  ofRequestKey(scopeKey: string, requestKey: string): Workstream | null {
    return selectWorkstreams(this.#sqlite, "scope_key = ? AND request_key = ?", scopeKey, requestKey)[0] ?? null;
  }

  /** Takes a commission on. It is part of the transaction that starts the thread, which a refusal undoes. */
  register(commission: Commission): void {
    if (!this.#sqlite.isTransaction) throw new Error("A commission must be registered with its thread and first run.");
    const { autonomy, clock, goals, runs, tarn, threads } = this.#options;
    const { callerRunId, threadId, title, prompt, requestKey, requestHash } = commission;
    // The scope, and with it the budget and topic, comes from the calling turn and not from the
    // commission.
    const turn = tarn.forRun(callerRunId);
    tarn.assertMayCommission(turn);
    const settings = autonomy.settings(turn.scopeKey);
    if (settings.autonomy === "autonomous") {
      threads.setDeliverySettings(threadId, { prAutoCreate: false });
      // The new work has no row yet, so equality already refuses: with a cap of 3, two in flight
      // let this one in and three do not.
      if (autonomy.inFlight(turn.scopeKey) >= settings.maxInFlight)
        throw new TarnRefused(
          `In-flight workstream cap reached (${settings.maxInFlight}). Verify and resolve existing work before commissioning more.`,
        );
    } else if (selectWorkstreams(this.#sqlite, "turn_id = ?", turn.id).length >= MOST_BY_GUIDED_TURN) {
      throw new TarnRefused(`Per-cycle workstream cap reached (${MOST_BY_GUIDED_TURN}).`);
    }

    // The thread must already have a run here. While that run still waits, the goal counts from
    // its submission.
    const [firstRun] = runs.listForThread(threadId);
    // The allowance is worked out before the goal is created, and the goal before the row, which
    // needs its id.
    const goal = goals.create({
      threadId,
      objective: title,
      criteria: commission.acceptanceCriteria ?? [
        { text: cutText(prompt, WORK_CRITERION_MAX_CHARS), checkKind: "artifact" },
      ],
      budgetUsd: this.#allowance(turn.scopeKey, commission.budgetUsd),
      maxTurns: MOST_TURNS,
      startedAt: firstRun!.startedAt ?? firstRun!.submittedAt,
    });
    this.#sqlite
      .prepare(
        `INSERT INTO tarn_workstreams (id, scope_key, topic_id, thread_id, request_key, request_hash, created_at,
           turn_id, cycle_id, autonomy, goal_id)
         VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
      )
      .run(
        randomUUID(),
        turn.scopeKey,
        turn.topicId,
        threadId,
        requestKey,
        requestHash,
        clock.instant(),
        turn.id,
        turn.cycleId,
        settings.autonomy,
        goal.id,
      );
  }

  /** Calls a worker off. Its runs are the caller's to cancel. */
  stop(threadId: string): void {
    const { database, goals, wakeups } = this.#options;
    database.atomically(() => {
      // Leaves user_stopped_at unset, so unlike a stop by the person this does not hold back later
      // commissions. WorkerReports skips stopped rows, so runs cancelled afterwards are not
      // reported.
      this.#sqlite.prepare("UPDATE tarn_workstreams SET stopped = 1 WHERE thread_id = ?").run(threadId);
      wakeups.cancelAll(threadId, "Tarn stopped this work");
      const goal = goals.live(threadId);
      if (goal) goals.markState(goal.id, "unmet", "user_stopped");
    });
  }

  /** What the worker may spend. Nothing else can take the same money: no commission comes between this look and the next. */
  #allowance(scopeKey: string, wanted: number | undefined): number {
    const { remainingUsd, unknownCosts } = this.#options.autonomy.budget(scopeKey);
    // With a cost unknown the remainder cannot be relied on, so even a small request is refused.
    if (unknownCosts > 0)
      throw new TarnRefused("Some Tarn work has an unknown cost. Resolve its pricing before commissioning more work.");
    // With 25 dollars left the default is 10, with 6 left it is 6, and with 0.30 left the next
    // check refuses. A requested amount is never trimmed: 12 with 8 left is refused.
    const allowance = wanted ?? Math.min(USUAL_ALLOWANCE_USD, remainingUsd);
    if (allowance < LEAST_ALLOWANCE_USD || allowance > remainingUsd)
      throw new TarnRefused(
        `Work budget unavailable: $${remainingUsd.toFixed(2)} remains after existing reservations.`,
      );
    return allowance;
  }
}
