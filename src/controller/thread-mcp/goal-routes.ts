/*
 * Lets the agent at work read its thread's live goal, record criteria for it, report progress and
 * reword its objective. Each writing route parses the body, makes sure that the caller is the
 * thread's own running agent, changes the stored goal and then announces the change. A missing
 * goal is an ordinary `no_goal` answer, while a caller without the right to write gets a 403.
 */
import { classifyCheckKind } from "#lib/goals/check-kind.ts";
import { reportProgressBody, setCriteriaBody, summarizeGoalBody } from "#lib/mcp/tools/goals.ts";
import { GoalConflict } from "../storage/goal-conflict.ts";
import type { LocalGoals } from "../storage/goals/goals.ts";
import type { Caller } from "./host/callers.ts";
import { assertOwnTurn } from "./host/callers.ts";
import { HttpError, parseBody } from "./host/http-error.ts";
import type { Route } from "./host/routes.ts";
import { toolRoute } from "./host/routes.ts";

type GoalRoutesOptions = { goals: LocalGoals; changed(threadId: string, runId: string): void };

/** What the working agent reads and says of its thread's standing goal. */
export function goalRoutes({ goals, changed }: GoalRoutesOptions): Route[] {
  // Called only after a change was stored, so listeners never hear of one that was refused.
  const tell = ({ run, threadId }: Caller) => changed(threadId, run.id);
  return [
    toolRoute("GET /api/thread-mcp/get-goal", ({ threadId }) => {
      const goal = goals.live(threadId);
      if (!goal) return { status: "no_goal", message: "This thread has no live goal. The user sets one with /goal." };
      const { id: goalId, objective, state, turnsUsed, maxTurns } = goal;
      // Fields are picked one by one, so whatever else a stored criterion holds doesn't reach the
      // agent.
      const criteria = goal.criteria.map(({ ordinal, id, text, checkKind, status, agentDone }) => ({
        ordinal,
        id,
        text,
        checkKind,
        status,
        agentDone,
      }));
      const note =
        "Report progress with report_goal_progress, naming each criterion by ordinal or exact id. Agent-done is not proof; the final independent check runs once all criteria are marked done.";
      return { status: "ok", goalId, objective, state, turnsUsed, maxTurns, criteria, note };
    }),
    toolRoute("POST /api/thread-mcp/report-goal-progress", (caller, body) => {
      const { criteria } = parseBody(reportProgressBody, body);
      const refusal = "This run may not report goal progress.";
      assertOwnTurn(caller, refusal);
      // The thread's own run isn't enough here: one that only answers or plans has no work to
      // report. Criteria and summary don't ask for this mode.
      if (caller.run.mode !== "implementing") throw new HttpError(403, refusal);
      try {
        goals.reportProgress(caller.threadId, criteria);
      } catch (error) {
        // A conflict with the goal's present state becomes a 409 with its reason. Anything else is
        // passed on unchanged. Either way the change isn't announced.
        throw error instanceof GoalConflict ? new HttpError(409, error.message) : error;
      }
      tell(caller);
      return {
        status: "ok",
        note: "Progress saved, not verified. Once all criteria are marked done, the final independent check runs after this turn, within the goal limits.",
      };
    }),
    toolRoute("POST /api/thread-mcp/set-goal-criteria", (caller, body) => {
      const { criteria } = parseBody(setCriteriaBody, body);
      assertOwnTurn(caller, "This run may not record goal criteria.");
      // The kind is worked out from the text only where the agent gave none.
      const drafts = criteria.map(({ text, checkKind = classifyCheckKind(text) }) => ({ text, checkKind }));
      // The new list takes the place of the old one. Without a live goal nothing comes back, and
      // the agent is told not to retry.
      const goal = goals.replaceCriteria(caller.threadId, drafts);
      if (!goal)
        return {
          status: "no_goal",
          message:
            "This thread has no live goal to attach criteria to. The user sets one with /goal; do not retry without one.",
        };
      tell(caller);
      // Answers with the criteria as stored, because their ordinals and ids are what later
      // progress reports must name.
      return {
        status: "ok",
        objective: goal.objective,
        criteria: goal.criteria.map(({ id, ordinal, text, checkKind }) => ({ id, ordinal, text, checkKind })),
        note: "Criteria recorded. Report progress with report_goal_progress as work finishes, naming each criterion by ordinal or exact id. Agent-done is not proof; once all criteria are marked done, an independent final check judges the whole set within the goal limits.",
      };
    }),
    toolRoute("POST /api/thread-mcp/summarize-goal", (caller, body) => {
      const { goalId, objective } = parseBody(summarizeGoalBody, body);
      assertOwnTurn(caller, "This run may not summarize the goal.");
      // The agent names the goal it summarized, so a summary that comes too late is turned down
      // when that goal is no longer pursued.
      if (!goals.summarize(goalId, caller.threadId, objective))
        return { status: "no_goal", message: "This goal is no longer pursuing. Do not retry." };
      tell(caller);
      return { status: "ok", objective };
    }),
  ];
}
