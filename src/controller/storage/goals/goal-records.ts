import { randomUUID } from "node:crypto";
import type { DatabaseSync, SQLInputValue } from "node:sqlite";
import type { GoalDraftCriteria } from "#lib/goals/goal-command.ts";
import type { Database } from "../database.ts";
import { GoalConflict } from "../goal-conflict.ts";
import type { Criterion, Goal, GoalState, WholeGoal } from "./goal.ts";
import { ActiveGoalExists, CRITERION_COLUMNS, GOAL_COLUMNS, toCriterion, toGoal } from "./goal.ts";

const DEFAULT_MAX_TURNS = 25;

// Conditions on a row of `thread_goals`.
export const IS_LIVE_GOAL = "state IN ('pursuing','paused','budget_limited')";
export const IS_STOPPED_GOAL = "state IN ('paused','budget_limited')";

export type NewGoal = {
  threadId: string;
  objective: string;
  criteria: GoalDraftCriteria;
  budgetUsd?: number | null;
  maxTurns?: number;
  startedAt?: string;
};

/**
 * The lowest floor of `LocalGoals`: goals begin, move along their states and end. Each move is one update that names the
 * state it leaves, so that whoever acts on an older one changes nothing.
 */
export abstract class GoalRecords {
  protected readonly sqlite: DatabaseSync;
  readonly #database: Database;

  constructor(database: Database) {
    this.#database = database;
    this.sqlite = database.sqlite;
  }

  /** The thread's goal that has not ended. */
  live(threadId: string): WholeGoal | null {
    return this.find(`thread_id = ? AND ${IS_LIVE_GOAL}`, threadId);
  }

  /** The goal that the thread shows: its newest one in any state that the person has not dismissed. */
  panel(threadId: string): WholeGoal | null {
    return this.find("thread_id = ? AND dismissed_at IS NULL ORDER BY created_at DESC, rowid DESC LIMIT 1", threadId);
  }

  criteria(goalId: string): Criterion[] {
    return this.sqlite
      .prepare(`SELECT ${CRITERION_COLUMNS} FROM thread_goal_criteria WHERE goal_id = ? ORDER BY ordinal`)
      .all(goalId)
      .map(toCriterion);
  }

  pursuing(goalId: string): boolean {
    const found = this.sqlite.prepare("SELECT 1 FROM thread_goals WHERE id = ? AND state = 'pursuing'").get(goalId);
    return found !== undefined;
  }

  /** What the thread's runs that began since then have cost, stages included. */
  spendUsd(threadId: string, since: string): number {
    const spent = this.sqlite
      .prepare(
        `SELECT total(billable_cost) AS dollars FROM runs JOIN run_cost_snapshots ON run_id = id
         WHERE thread_id = ? AND started_at >= ?`,
      )
      .get(threadId, since);
    return spent!["dollars"] as number;
  }

  create({ threadId, objective, criteria, budgetUsd = null, maxTurns, startedAt }: NewGoal): WholeGoal {
    return this.atomically(() => {
      const live = this.live(threadId);
      if (live) throw new ActiveGoalExists(live);
      if (budgetUsd !== null && !(budgetUsd > 0 && Number.isFinite(budgetUsd)))
        throw new GoalConflict("The budget of a goal must be more than $0.");
      const now = new Date().toISOString();
      const id = randomUUID();
      const { changes } = this.sqlite
        .prepare(
          `INSERT INTO thread_goals (id, thread_id, objective, budget_usd, max_turns, started_at, created_at, updated_at)
           SELECT ?, id, ?, ?, ?, ?, ?, ? FROM threads WHERE id = ?`,
        )
        .run(id, objective, budgetUsd, maxTurns ?? DEFAULT_MAX_TURNS, startedAt ?? now, now, now, threadId);
      if (changes === 0) throw new Error("Thread not found.");
      this.writeCriteria(id, criteria);
      return this.live(threadId)!;
    });
  }

  pause(threadId: string, reason = "user_paused"): Goal | null {
    return this.change(
      "state = 'paused', stop_reason = :reason",
      { where: "thread_id = :threadId AND state = 'pursuing'" },
      { threadId, reason },
    );
  }

  /** Takes a stopped goal up again. `resumeWithRun` asks first whether it may go on. */
  resume(threadId: string): Goal | null {
    return this.change(
      "state = 'pursuing', stop_reason = NULL",
      { where: `thread_id = :threadId AND ${IS_STOPPED_GOAL}` },
      { threadId },
    );
  }

  /** Ends the thread's goal unmet. */
  clear(threadId: string): Goal | null {
    return this.change(
      "state = 'unmet', stop_reason = 'user_cleared', ended_at = :now",
      { where: `thread_id = :threadId AND ${IS_LIVE_GOAL}` },
      { threadId },
    );
  }

  /** Moves a goal, if need be only out of the expected state. Null when it was in another. */
  markState(goalId: string, state: GoalState, stopReason: string | null, expected?: GoalState): Goal | null {
    return this.change(
      `state = :state, stop_reason = :stopReason, ended_at = iif(:state IN ('achieved','unmet'), :now, ended_at)`,
      { where: "id = :goalId AND state = ifnull(:expected, state)" },
      { goalId, state, stopReason, expected: expected ?? null },
    );
  }

  /** Takes a goal off its thread's strip, once. It goes on as before. */
  dismiss(goalId: string): boolean {
    const { changes } = this.sqlite
      .prepare("UPDATE thread_goals SET dismissed_at = ? WHERE id = ? AND dismissed_at IS NULL")
      .run(new Date().toISOString(), goalId);
    return changes === 1;
  }

  /** Puts the objective of a goal that is being pursued in other words. */
  summarize(goalId: string, threadId: string, objective: string): Goal | null {
    return this.change(
      "objective = :objective",
      { where: "id = :goalId AND thread_id = :threadId AND state = 'pursuing'" },
      { goalId, threadId, objective },
    );
  }

  /** Counts the run as a turn, however often it is told. Gives the turns so far. */
  incrementTurns(goalId: string, runId: string): number {
    return this.atomically(() => {
      const { changes } = this.sqlite
        .prepare(
          "INSERT OR IGNORE INTO goal_turn_accounting (goal_id, run_id) SELECT id, ? FROM thread_goals WHERE id = ?",
        )
        .run(runId, goalId);
      if (changes === 1) this.change("turns_used = turns_used + 1", { where: "id = :goalId" }, { goalId });
      return this.find("id = ?", goalId)?.turnsUsed ?? 0;
    });
  }

  /** Without a fingerprint the last one stays. */
  recordLoopProgress({
    goalId,
    noProgressTurns,
    diffFingerprint,
  }: {
    goalId: string;
    noProgressTurns: number;
    diffFingerprint: string | null;
  }): void {
    this.change(
      `no_progress_turns = :noProgressTurns,
       last_diff_fingerprint = ifnull(:diffFingerprint, last_diff_fingerprint)`,
      { where: "id = :goalId" },
      { goalId, noProgressTurns, diffFingerprint },
    );
  }

  /** Runs the action in a transaction: the caller's when it holds one. */
  protected atomically<Result>(action: () => Result): Result {
    return this.sqlite.isTransaction ? action() : this.#database.transaction(action);
  }

  protected find(condition: string, ...params: SQLInputValue[]): WholeGoal | null {
    const row = this.sqlite.prepare(`SELECT ${GOAL_COLUMNS} FROM thread_goals WHERE ${condition}`).get(...params);
    if (!row) return null;
    const goal = toGoal(row);
    return { ...goal, criteria: this.criteria(goal.id) };
  }

  /** Changes the one goal that the condition finds. */
  protected change(
    assignments: string,
    { where }: { where: string },
    params: Record<string, SQLInputValue>,
  ): Goal | null {
    const row = this.sqlite
      .prepare(`UPDATE thread_goals SET ${assignments}, updated_at = :now WHERE ${where} RETURNING ${GOAL_COLUMNS}`)
      .get({ now: new Date().toISOString(), ...params });
    return row ? toGoal(row) : null;
  }

  /** Gives the goal these criteria, none of them checked yet, in place of those it had. */
  protected writeCriteria(goalId: string, criteria: GoalDraftCriteria): void {
    this.sqlite.prepare("DELETE FROM thread_goal_criteria WHERE goal_id = ?").run(goalId);
    const insert = this.sqlite.prepare(
      `INSERT INTO thread_goal_criteria (id, goal_id, ordinal, text, check_kind, updated_at) VALUES (?, ?, ?, ?, ?, ?)`,
    );
    const now = new Date().toISOString();
    criteria.forEach(({ text, checkKind }, index) => {
      insert.run(randomUUID(), goalId, index + 1, text, checkKind, now);
    });
  }
}
