import { randomUUID } from "node:crypto";
import type { SQLInputValue } from "node:sqlite";
import type { GoalDraftCriteria } from "#lib/goals/goal-command.ts";
import type { Connection } from "../connection.ts";
import type { Database } from "../database.ts";
import type { Criterion, Goal, WholeGoal } from "./goal.ts";
import { CRITERION_COLUMNS, GOAL_COLUMNS, toCriterion, toGoal } from "./goal.ts";

// Conditions on a row of `thread_goals`.
export const IS_LIVE_GOAL = "state IN ('pursuing','paused','budget_limited')";
export const IS_STOPPED_GOAL = "state IN ('paused','budget_limited')";

/**
 * The rows of goals and of their criteria. A change names the state that it leaves, so that whoever acts on an older one
 * changes nothing.
 */
export class GoalRows {
  readonly #sqlite: Connection;

  constructor({ sqlite }: Database) {
    this.#sqlite = sqlite;
  }

  find(condition: string, ...params: SQLInputValue[]): WholeGoal | null {
    const row = this.#sqlite.prepare(`SELECT ${GOAL_COLUMNS} FROM thread_goals WHERE ${condition}`).get(...params);
    if (!row) return null;
    const goal = toGoal(row);
    return { ...goal, criteria: this.criteria(goal.id) };
  }

  criteria(goalId: string): Criterion[] {
    return this.#sqlite
      .prepare(`SELECT ${CRITERION_COLUMNS} FROM thread_goal_criteria WHERE goal_id = ? ORDER BY ordinal`)
      .all(goalId)
      .map(toCriterion);
  }

  /** Changes the one goal that the condition finds. */
  change(assignments: string, { where }: { where: string }, params: Record<string, SQLInputValue>): Goal | null {
    const row = this.#sqlite
      .prepare(`UPDATE thread_goals SET ${assignments}, updated_at = :now WHERE ${where} RETURNING ${GOAL_COLUMNS}`)
      .get({ now: new Date().toISOString(), ...params });
    return row ? toGoal(row) : null;
  }

  /** Gives the goal these criteria, none of them checked yet, in place of those it had. */
  writeCriteria(goalId: string, criteria: GoalDraftCriteria): void {
    this.#sqlite.prepare("DELETE FROM thread_goal_criteria WHERE goal_id = ?").run(goalId);
    const insert = this.#sqlite.prepare(
      `INSERT INTO thread_goal_criteria (id, goal_id, ordinal, text, check_kind, updated_at) VALUES (?, ?, ?, ?, ?, ?)`,
    );
    const now = new Date().toISOString();
    criteria.forEach(({ text, checkKind }, index) => {
      insert.run(randomUUID(), goalId, index + 1, text, checkKind, now);
    });
  }
}
