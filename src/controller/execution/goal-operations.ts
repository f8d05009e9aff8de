import type { GoalCommandReply, GoalStandstill, GoalView } from "#ipc/goals.ts";
import { classifyCheckKind } from "#lib/goals/check-kind.ts";
import type { GoalCommand } from "#lib/goals/goal-command.ts";
import { parseGoalCommand } from "#lib/goals/goal-command.ts";
import { evidenceOf } from "#shared/goals/verdict.ts";
import { GoalConflict } from "../storage/goal-conflict.ts";
import type { Criterion, Evidence, Goal, WholeGoal } from "../storage/goals/goal.ts";
import { ActiveGoalExists } from "../storage/goals/goal.ts";
import type { LocalGoals } from "../storage/goals/goals.ts";
import type { GoalSettings } from "../storage/goals/stopped-goals.ts";
import type { Runs } from "../storage/runs/runs.ts";
import type { Execution } from "./execution.ts";
import { standstillOf } from "./goal/standstill.ts";

/** The person's word on the criteria that a run proposes with the question that the token names. */
export type CriteriaApproval = {
  threadId: string;
  goalId: string;
  queryId: string;
  token: string;
  criteria: readonly string[];
};

export type GoalOperationsOptions = {
  goals: LocalGoals;
  runs: Pick<Runs, "find" | "pendingQuestion">;
  /** Why nothing works on a goal that is pursued. */
  standstillOf(goal: Goal): GoalStandstill | null;
  /** Whether a goal check or another stage, such as a review, holds the thread. */
  stageBusy(threadId: string): boolean;
  /** Ends what would go on toward a goal at the person's cost: its check, and a turn that still waits. */
  stopWork(threadId: string): void;
  /** Answers the question on which a run waits. */
  answer(runId: string, token: string, text: string): Promise<void>;
  /** Takes the thread's stopped goal up again with a new run. */
  resumeRun(threadId: string): void;
  /** Whoever shows the thread should look again. */
  changed(threadId: string): void;
};

/** What the person does with a thread's standing goal, but for the prompts that set or resume one. */
export class LocalGoalOperations {
  readonly #options: GoalOperationsOptions;

  constructor(options: GoalOperationsOptions) {
    this.#options = options;
  }

  /** The goal that the thread shows. Its spend takes longer to read, so a look at the progress leaves it out. */
  get(threadId: string, progressOnly = false): { goal: GoalView | null } {
    const { goals } = this.#options;
    const goal = goals.panel(threadId);
    if (!goal || progressOnly) return { goal: goal && this.#view(goal) };
    return { goal: { ...this.#view(goal), spentUsd: goals.spendUsd(threadId, goal.startedAt) } };
  }

  /** Carries out the text after `/goal`. What it cannot do is an answer, not a failure. */
  command(threadId: string, args: string): GoalCommandReply {
    try {
      return this.#carryOut(threadId, parseGoalCommand(args));
    } catch (error) {
      if (error instanceof ActiveGoalExists) {
        const message = "This thread already has a live goal. `/goal clear` it before setting a new one.";
        return { kind: "error", message, goal: this.#view(error.goal) };
      }
      if (error instanceof GoalConflict) return { kind: "error", message: error.message, goal: null };
      throw error;
    }
  }

  /** Gives the goal the approved criteria, and lets the run that proposed them go on with these. */
  async approveCriteria({ threadId, goalId, queryId, token, criteria }: CriteriaApproval): Promise<{ answer: string }> {
    const { answer, changed, goals, runs } = this.#options;
    const run = runs.find(queryId);
    if (run?.threadId !== threadId || run.parentRunId)
      throw new GoalConflict("This approval request is no longer available.");
    if (!runs.pendingQuestion(queryId, token)?.goalCriteria)
      throw new GoalConflict("This approval request is stale. Refresh the thread to continue.");
    const classified = criteria.map((text) => ({ text, checkKind: classifyCheckKind(text) }));
    if (!goals.replaceCriteriaById(goalId, threadId, classified))
      throw new GoalConflict("This goal is no longer active. Refresh the thread to see the current goal.");
    changed(threadId);
    const text = ["Approved success criteria:", ...criteria.map((item, index) => `${index + 1}. ${item}`)].join("\n");
    await answer(queryId, token, text);
    return { answer: text };
  }

  acceptCriterion(accepted: { threadId: string; goalId: string; criterionId: string }): null {
    this.#options.goals.acceptCriterion(accepted);
    this.#options.changed(accepted.threadId);
    return null;
  }

  dismiss(goalId: string): null {
    this.#options.goals.dismiss(goalId);
    return null;
  }

  update(settings: GoalSettings): null {
    const { changed, goals, stageBusy } = this.#options;
    const { threadId } = settings;
    goals.update({ ...settings, busy: stageBusy(threadId) });
    changed(threadId);
    return null;
  }

  #carryOut(threadId: string, command: GoalCommand): GoalCommandReply {
    const { changed, goals, resumeRun, stopWork } = this.#options;
    const done = (message: string, goal: Goal | WholeGoal | null): GoalCommandReply => {
      changed(threadId);
      return { kind: command.kind, message, goal: goal && this.#view(goal) };
    };
    switch (command.kind) {
      case "error":
        throw new GoalConflict(command.message);
      case "status": {
        const goal = goals.live(threadId);
        const message = goal ? null : "No live goal on this thread. Set one with `/goal <objective>`.";
        return { kind: "status", message, goal: goal && this.#view(goal) };
      }
      case "pause":
        if (!goals.pause(threadId)) throw new GoalConflict("No pursuing goal to pause.");
        stopWork(threadId);
        return done("Goal paused.", goals.live(threadId));
      case "clear": {
        const cleared = goals.clear(threadId);
        if (!cleared) throw new GoalConflict("No live goal to clear.");
        stopWork(threadId);
        return done("Goal cleared (ended as unmet).", cleared);
      }
      case "resume":
        resumeRun(threadId);
        return done("Goal resumed.", goals.live(threadId));
      case "set":
        return done("Goal set.", goals.create({ threadId, ...command }));
    }
  }

  #view(goal: Goal & { criteria?: readonly Criterion[] }): GoalView {
    const { id, objective, state, stopReason, budgetUsd, maxTurns, turnsUsed, criteria = [] } = goal;
    return {
      id,
      objective,
      state,
      stopReason,
      standstill: this.#options.standstillOf(goal),
      budgetUsd,
      maxTurns,
      turnsUsed,
      criteria: criteria.map(({ goalId: _, lastCheckedRunId: __, evidence, ...criterion }) => ({
        ...criterion,
        evidence: evidenceText(evidence),
      })),
    };
  }
}

export function goalOperations(execution: Execution): LocalGoalOperations {
  const { activity, background, controller, goalStage, threadRuns } = execution;
  const { goals, holds, runs } = controller;
  const stageBusy = (threadId: string) => holds.isHeld(threadId, "goal-check") || runs.hasActiveStage(threadId);
  return new LocalGoalOperations({
    goals,
    runs,
    standstillOf: (goal) =>
      goal.state === "pursuing" && threadRuns.coordinator.waitsUntilReady(goal.threadId)
        ? "not_ready"
        : standstillOf(controller, goal),
    stageBusy,
    stopWork(threadId) {
      goalStage.stopCheck(threadId);
      for (const { id, kind, status } of runs.listForThread(threadId))
        if (kind === "goal-turn" && status === "queued") background.track(threadRuns.coordinator.cancel(id));
    },
    answer: (runId, token, text) => threadRuns.coordinator.answer(runId, { token, decision: "answer", text }),
    resumeRun: (threadId) => controller.resumeGoalRun(threadId, stageBusy(threadId)),
    changed: (threadId) => activity.change(threadId),
  });
}

function evidenceText(evidence: Evidence | null): string | null {
  const { text, error } = evidence ?? {};
  if (typeof text === "string") return evidenceOf(text);
  return typeof error === "string" ? error : null;
}
