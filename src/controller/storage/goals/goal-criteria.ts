import type { GoalDraftCriteria } from "#lib/goals/goal-command.ts";
import type { Connection } from "../connection.ts";
import type { Database } from "../database.ts";
import { GoalConflict } from "../goal-conflict.ts";
import type { Criterion, Evidence, WholeGoal } from "./goal.ts";
import type { GoalFinder } from "./goal-finder.ts";
import type { GoalRows } from "./goal-rows.ts";
import { IS_LIVE_GOAL } from "./goal-rows.ts";
import type { GoalStates } from "./goal-states.ts";

/** The working agent's own word on a criterion, which it names by exactly one of the two. */
export type ProgressReport = { id?: string | undefined; ordinal?: number | undefined; done: boolean };

/** What a check says of a criterion. */
export type Verification = {
  goalId: string;
  criterionId: string;
  /** Null when the check came to no verdict; the last one stays then. */
  status: Criterion["status"] | null;
  evidence: Evidence;
  checkedByRunId: string;
};

/** Who accepts criteria here: the person at this Mac. */
const LOCAL_OWNER = "local";

const UNPROVEN = "status = 'unknown', evidence_json = NULL";

type GoalCriteriaOptions = { database: Database; rows: GoalRows; finder: GoalFinder; states: GoalStates };

/** The criteria of goals, which the agent marks done and a check or the person judges. */
export class GoalCriteria {
  readonly #database: Database;
  readonly #sqlite: Connection;
  readonly #rows: GoalRows;
  readonly #finder: GoalFinder;
  readonly #states: GoalStates;

  constructor({ database, rows, finder, states }: GoalCriteriaOptions) {
    this.#database = database;
    this.#sqlite = database.sqlite;
    this.#rows = rows;
    this.#finder = finder;
    this.#states = states;
  }

  replaceCriteria(threadId: string, criteria: GoalDraftCriteria): WholeGoal | null {
    return this.#replace(criteria, "thread_id = :threadId", { threadId });
  }

  /** The same for one goal only: what was meant for an older one leaves a newer one alone. */
  replaceCriteriaById(goalId: string, threadId: string, criteria: GoalDraftCriteria): WholeGoal | null {
    return this.#replace(criteria, "id = :goalId AND thread_id = :threadId", { goalId, threadId });
  }

  /**
   * Records which criteria the agent holds to be done. That proves nothing, but taking a mark back ends a proof. Marking
   * again what a check has already looked at is no progress, or a goal that gets nowhere would take all its turns.
   */
  reportProgress(threadId: string, reports: readonly ProgressReport[]): void {
    this.#database.atomically(() => {
      const goal = this.#rows.find("thread_id = ? AND state = 'pursuing'", threadId);
      if (!goal) throw new GoalConflict("No pursuing goal on this thread.");
      const named = reports.map((report) => namedCriterion(goal.criteria, report));
      if (new Set(named).size < named.length) throw new GoalConflict("Each criterion may be reported only once.");

      reports.forEach(({ done }, index) => {
        this.#set(named[index]!.id, done ? "agent_done = 1" : `agent_done = 0, ${UNPROVEN}`);
      });
      const isNew = ({ agentDone, lastCheckedRunId }: Criterion, index: number) =>
        reports[index]!.done && !agentDone && lastCheckedRunId === null;
      if (named.some(isNew)) {
        this.#rows.change(
          "no_progress_turns = 0, last_diff_fingerprint = NULL",
          { where: "id = :id" },
          { id: goal.id },
        );
      }
    });
  }

  /** Writes what a check says, unless the goal is no longer pursued: a pause or an end wins over it. */
  recordVerification({ goalId, criterionId, status, evidence, checkedByRunId }: Verification): boolean {
    const { changes } = this.#sqlite
      .prepare(
        `UPDATE thread_goal_criteria
         SET status = ifnull(:status, status), evidence_json = :evidence, last_checked_run_id = :checkedByRunId,
           updated_at = :now
         WHERE id = :criterionId AND goal_id IN (SELECT id FROM thread_goals WHERE id = :goalId AND state = 'pursuing')`,
      )
      .run({
        goalId,
        criterionId,
        status,
        evidence: JSON.stringify(evidence),
        checkedByRunId,
        now: new Date().toISOString(),
      });
    return changes === 1;
  }

  /** Forgets earlier verdicts before a final check. False when the goal is no longer pursued. */
  resetForCheck(goalId: string, criterionIds: readonly string[]): boolean {
    return this.#database.atomically(() => {
      if (!this.#finder.pursuing(goalId)) return false;
      for (const id of criterionIds) this.#set(id, `${UNPROVEN}, last_checked_run_id = NULL`);
      return true;
    });
  }

  /** Gives criteria back to the agent, after a check that left work. */
  reopen(criterionIds: readonly string[]): void {
    this.#database.atomically(() => {
      for (const id of criterionIds) this.#set(id, "agent_done = 0");
    });
  }

  /** The person accepts what no check could judge. With the last open criterion the goal is achieved. */
  acceptCriterion({ threadId, goalId, criterionId }: { threadId: string; goalId: string; criterionId: string }): void {
    this.#database.atomically(() => {
      if (!this.#rows.find("id = ? AND thread_id = ? AND state = 'paused'", goalId, threadId))
        throw new GoalConflict("This goal is no longer awaiting review.");
      const evidence = { text: "Accepted by a person after reviewing the evidence.", acceptedBy: LOCAL_OWNER };
      const { changes } = this.#sqlite
        .prepare(
          `UPDATE thread_goal_criteria SET status = 'proven', agent_done = 1, evidence_json = ?, updated_at = ?
           WHERE id = ? AND goal_id = ? AND status = 'not_checkable'`,
        )
        .run(JSON.stringify(evidence), new Date().toISOString(), criterionId, goalId);
      if (changes !== 1) throw new GoalConflict("This criterion no longer needs human review.");
      if (this.#rows.criteria(goalId).every(({ status }) => status === "proven"))
        this.#states.markState(goalId, "achieved", "all criteria accepted", "paused");
    });
  }

  #replace(criteria: GoalDraftCriteria, which: string, params: Record<string, string>): WholeGoal | null {
    return this.#database.atomically(() => {
      const goal = this.#rows.change("state = state", { where: `${which} AND ${IS_LIVE_GOAL}` }, params);
      if (!goal) return null;
      this.#rows.writeCriteria(goal.id, criteria);
      return { ...goal, criteria: this.#rows.criteria(goal.id) };
    });
  }

  #set(criterionId: string, assignments: string): void {
    this.#sqlite
      .prepare(`UPDATE thread_goal_criteria SET ${assignments}, updated_at = ? WHERE id = ?`)
      .run(new Date().toISOString(), criterionId);
  }
}

function namedCriterion(criteria: readonly Criterion[], { id, ordinal }: ProgressReport): Criterion {
  const exactId = id?.trim().toLowerCase();
  const found = criteria.find((criterion) =>
    id === undefined ? criterion.ordinal === ordinal : criterion.id === exactId,
  );
  if (found) return found;
  const name = id === undefined ? `ordinal ${ordinal}` : `id ${id}`;
  const current = criteria
    .map((criterion) => `${criterion.ordinal}. (id ${criterion.id}) ${criterion.text}`)
    .join("; ");
  throw new GoalConflict(
    `Unknown criterion ${name} — it may be mistyped. Current criteria: ${current}. Report by ordinal or by exact id.`,
  );
}
