import type { GoalCriterion, GoalView } from "#ipc/goals.ts";
import { Refusal } from "#shared/refusal.ts";

export type GoalState = GoalView["state"];

/** A thread's standing goal. Times are ISO-8601 text. */
export type Goal = {
  id: string;
  threadId: string;
  objective: string;
  state: GoalState;
  stopReason: string | null;
  budgetUsd: number | null;
  maxTurns: number;
  turnsUsed: number;
  noProgressTurns: number;
  /** Of the thread's changes after the last counted turn. */
  lastDiffFingerprint: string | null;
  /** From then on turns and spend count. */
  startedAt: string;
  endedAt: string | null;
  dismissedAt: string | null;
  createdAt: string;
  updatedAt: string;
};

export type Criterion = Omit<GoalCriterion, "evidence"> & {
  goalId: string;
  evidence: Evidence | null;
  lastCheckedRunId: string | null;
};

/** What a check found as `text`, or why it found nothing as `error`. */
export type Evidence = Readonly<Record<string, unknown>>;

export type WholeGoal = Goal & { criteria: Criterion[] };

/** Tells of the live goal that stands in the way of a new one. */
export class ActiveGoalExists extends Refusal {
  readonly goal: WholeGoal;

  constructor(goal: WholeGoal) {
    super("This thread already has a live goal. Clear it before setting a new one.");
    this.goal = goal;
  }
}

export const GOAL_COLUMNS = `
  id, thread_id AS threadId, objective, state, stop_reason AS stopReason, budget_usd AS budgetUsd,
  max_turns AS maxTurns, turns_used AS turnsUsed, no_progress_turns AS noProgressTurns,
  last_diff_fingerprint AS lastDiffFingerprint, started_at AS startedAt, ended_at AS endedAt,
  dismissed_at AS dismissedAt, created_at AS createdAt, updated_at AS updatedAt`;

export const CRITERION_COLUMNS = `
  id, goal_id AS goalId, ordinal, text, check_kind AS checkKind, status, agent_done AS agentDone,
  evidence_json AS evidence, last_checked_run_id AS lastCheckedRunId`;

type Row = Record<string, unknown>;

export function toGoal(row: Row): Goal {
  return { ...row } as Goal;
}

export function toCriterion(row: Row): Criterion {
  const { agentDone, evidence } = row;
  return {
    ...row,
    agentDone: agentDone === 1,
    evidence: JSON.parse((evidence as string | null) ?? "null"),
  } as Criterion;
}
