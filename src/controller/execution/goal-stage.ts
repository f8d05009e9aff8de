import { setImmediate as otherWork } from "node:timers/promises";
import { QUIT_ENGINE_DRAIN_MS } from "#ipc/quit-budget.ts";
import { goalContinuationPrompt } from "#lib/agent-runs/goal-verify-stage/continuation-prompt.ts";
import { goalTurnOutcome } from "#lib/agent-runs/goal-verify-stage/turn-outcome.ts";
import { isReadOnlyThread } from "#lib/agent-runs/mode-resolution.ts";
import { cutText } from "#shared/cut-text.ts";
import { RUN_RULES } from "#shared/product/run-rules.ts";
import { hasEnded } from "#shared/product/run-status.ts";
import { inTime } from "#shared/waiting.ts";
import type { BackgroundWork } from "../base/background-work.ts";
import { HeldByMode } from "../facade/automation-runs.ts";
import type { Controller } from "../facade/controller.ts";
import { BegunChecks } from "../storage/goals/begun-checks.ts";
import type { Goal, GoalState, WholeGoal } from "../storage/goals/goal.ts";
import { isResearchGoal } from "../storage/goals/research-goals.ts";
import type { Run } from "../storage/runs/run.ts";
import type { ThreadPlaces } from "../workspace/folders/places.ts";
import type { RunNotifier } from "./alerts/run-notifier.ts";
import type { GoalCheck } from "./goal/goal-check.ts";
import type { GoalVerifiersOptions } from "./goal/goal-verifiers.ts";
import { GOAL_VERIFIER_BOT_SLUG, GoalVerifiers } from "./goal/goal-verifiers.ts";
import { GoalWork } from "./goal/goal-work.ts";
import type { EngineServices } from "./services.ts";

export const GOAL_STAGE_LABEL = "goal check";

/** So many turns in a row that change nothing pause a goal. */
const MAX_NO_PROGRESS_TURNS = 2;
const MAX_OBJECTIVE = 120;
const INTERRUPTED = "Tarnwick closed before this criterion was checked.";

type StopState = Extract<GoalState, "achieved" | "budget_limited" | "paused">;
const ALERT_TITLES: Readonly<Record<StopState, string>> = {
  achieved: "Tarn — goal achieved",
  budget_limited: "Tarn — goal paused: budget reached",
  paused: "Tarn — goal needs your review",
};
const TURN_LIMIT_TITLE = "Tarn — goal paused: turn limit reached";
const NO_VERDICT = "The model's answers held no verdict. Choose another model in the thread, then resume the goal.";

export type GoalStageOptions = EngineServices &
  Omit<GoalVerifiersOptions, keyof EngineServices | "goals" | "work"> & {
    controller: Pick<
      Controller,
      "files" | "goals" | "holds" | "isClosing" | "submitGoalContinuation" | "threads" | "wakeups"
    >;
    background: Pick<BackgroundWork, "track">;
    places: Pick<ThreadPlaces, "current" | "directory" | "target">;
    /** What a finished turn answered. */
    finalMessage(run: Run): string | undefined;
    alert: RunNotifier["goalAlert"];
    /** The thread can start its next run. */
    kick(threadId: string): void;
  };

/** Follows the turns of threads that pursue a goal: has it checked, ends it, or sends the agent on toward it. */
export class LocalGoalStage {
  readonly #options: GoalStageOptions;
  readonly #work: GoalWork;
  readonly #verifiers: GoalVerifiers;
  readonly #begun: BegunChecks;
  /** By thread. */
  readonly #checks = new Map<string, GoalCheck & { ended: Promise<void> }>();

  constructor(options: GoalStageOptions) {
    const { controller, log, places } = options;
    this.#options = options;
    this.#begun = new BegunChecks(options.database);
    this.#work = new GoalWork({ files: controller.files, places, log });
    this.#verifiers = new GoalVerifiers({ ...options, goals: controller.goals, work: this.#work });
  }

  /** Call it when a run has ended, before the thread's next one can start: from then on the check holds the thread. */
  afterRun(runId: string): void {
    const check = this.#checkFor(runId);
    if (!check) {
      const run = this.#options.runs.find(runId);
      if (run?.endCause === "lost") this.#continueAfterCut(run);
      return;
    }
    const { threadId } = check.goal;
    const release = this.#options.controller.holds.take(threadId, "goal-check");
    const ended = otherWork()
      .then(() => this.#drive(check))
      .finally(release);
    this.#checks.set(threadId, { ...check, ended });
    this.#options.background.track(ended);
  }

  /** Stops the whole check that a verifier belongs to; null for any other run. The goal stays as it is. */
  cancel(runId: string): Promise<{ ok: true }> | null {
    const check = this.#checks.values().find(({ verifierIds }) => verifierIds.has(runId));
    if (!check) return null;
    check.stop.abort();
    return Promise.resolve({ ok: true });
  }

  /** Stops the thread's check, of which nothing would count any more. */
  stopCheck(threadId: string): void {
    this.#checks.get(threadId)?.stop.abort();
  }

  /** Goes on toward the thread's goal after its agent had waited for a wake-up that no longer comes. */
  wakeupCancelled(threadId: string): void {
    const { controller, runs } = this.#options;
    const goal = controller.goals.live(threadId);
    const latest = runs.listForThread(threadId).at(-1);
    const isStill = latest?.status === "done" && !this.#checks.has(threadId);
    if (goal?.state !== "pursuing" || goal.criteria.length === 0 || !isStill) return;
    if (latest.mode === "implementing" || this.#isResearch(goal, latest)) this.#continue(latest, goal);
  }

  /** Goes on toward the goals whose last turn was cut off by the application's end, and does not begin anew. */
  #continueCutOff(): void {
    const { controller, database, runs } = this.#options;
    const pursued = database.sqlite.prepare("SELECT thread_id AS id FROM thread_goals WHERE state = 'pursuing'").all();
    for (const { id } of pursued as { id: string }[]) {
      const latest = runs.listForThread(id).at(-1);
      if (latest && !controller.threads.get(id).archivedAt) this.#continueAfterCut(latest);
    }
  }

  /** What begins anew by itself leads on toward the goal when it ends. */
  #continueAfterCut(run: Run): void {
    const { controller } = this.#options;
    const goal = controller.goals.live(run.threadId);
    const isCutOff = run.endCause === "quit" || run.endCause === "lost";
    if (goal?.state !== "pursuing" || !isCutOff || RUN_RULES[run.kind].cutOff === "again") return;
    this.#continue(run, goal);
  }

  /** Ends what the last controller left, for which the thread's next run waits, and begins the checks anew that it cut off. */
  async recover(): Promise<void> {
    const { controller, kick, runs, stages } = this.#options;
    await Promise.all(
      this.#left().map(async (run) => {
        await stages.endInterrupted(run, INTERRUPTED);
        kick(run.threadId);
      }),
    );
    this.#continueCutOff();
    for (const turnId of this.#begun.take()) {
      const turn = runs.find(turnId);
      // What the person has sent meanwhile goes first, and is followed by a check of its own.
      if (turn && !this.#hasNext(turn.threadId) && !controller.threads.get(turn.threadId).archivedAt)
        this.afterRun(turnId);
    }
  }

  /** Stops every check, and waits a while for their ends. */
  async close(): Promise<void> {
    const { stages } = this.#options;
    const checks = [...this.#checks.values()];
    for (const { stop } of checks) stop.abort(INTERRUPTED);
    await inTime(Promise.all(checks.map(({ ended }) => ended)), QUIT_ENGINE_DRAIN_MS, () => {});
    await Promise.all(this.#left().map(({ id }) => stages.abandon(id, INTERRUPTED)));
    stages.stop();
  }

  #left(): Run[] {
    const { runs } = this.#options;
    const stages = runs.liveStageIds().map((id) => runs.get(id));
    return stages.filter(({ botSlug }) => botSlug === GOAL_VERIFIER_BOT_SLUG);
  }

  /** The check that the end of this run asks for, if it was a turn toward the thread's goal. */
  #checkFor(runId: string): GoalCheck | null {
    const { controller, log, runs } = this.#options;
    if (controller.isClosing) return null;
    try {
      const turn = runs.find(runId);
      if (turn?.status !== "done" || turn.parentRunId || turn.botSlug || !turn.startedAt) return null;
      const goal = controller.goals.live(turn.threadId);
      if (goal?.state !== "pursuing" || this.#checks.has(turn.threadId) || turn.startedAt < goal.startedAt) return null;
      if (turn.mode !== "implementing" && !this.#isResearch(goal, turn)) {
        if (!this.#hasNext(goal.threadId)) this.#pauseWhereHeld(goal);
        return null;
      }
      return { goal, turn, stop: new AbortController(), verifierIds: new Set() };
    } catch (error) {
      log(`Could not read run ${runId}'s goal.`, error);
      return null;
    }
  }

  #isResearch({ id, threadId }: Goal, { mode }: Run): boolean {
    return mode === "asking" && isResearchGoal(this.#options.database, threadId, id);
  }

  /** Pauses a goal whose thread the person has set to answer or to plan only. Else it would look pursued, and nothing come of it. */
  #pauseWhereHeld(goal: Goal): void {
    const { modeSetting } = this.#options.controller.threads.get(goal.threadId);
    if (!isReadOnlyThread(modeSetting)) return;
    const does = modeSetting === "asking" ? "answers" : "plans";
    const advice = `this thread only ${does} now; choose another mode, then resume the goal`;
    this.#stopGoal(goal, "paused", `needs approval: thread pinned to ${modeSetting}`, advice);
  }

  #hasNext(threadId: string): boolean {
    return this.#options.runs.listForThread(threadId).some(({ status }) => !hasEnded(status));
  }

  /** Never fails. */
  async #drive(check: GoalCheck): Promise<void> {
    const { activity, controller, log } = this.#options;
    const { goal, stop, turn } = check;
    try {
      this.#begun.add(goal.threadId, turn.id);
      await this.#check(check);
      if (!controller.isClosing && stop.signal.reason !== INTERRUPTED) this.#begun.remove(goal.threadId);
    } catch (error) {
      log(`The goal check after run ${turn.id} failed.`, error);
    }
    this.#checks.delete(goal.threadId);
    activity.change(goal.threadId);
  }

  async #check(check: GoalCheck): Promise<void> {
    const { activity, controller, finalMessage } = this.#options;
    const { goals } = controller;
    const { goal, stop, turn } = check;
    const { budgetUsd, criteria, id, maxTurns, threadId } = goal;
    const turnsUsed = goals.incrementTurns(id, turn.id);
    const stopGoal = (state: StopState, reason: string, detail: string, title?: string) =>
      this.#stopGoal({ ...goal, turnsUsed }, state, reason, detail, title);
    const isLastTurn = turnsUsed >= maxTurns;
    const stopAtLimit = () => {
      const reason = `turn cap reached (${turnsUsed}/${maxTurns})`;
      stopGoal("budget_limited", reason, `turn ${turnsUsed} of ${maxTurns}`, TURN_LIMIT_TITLE);
    };

    const spentUsd = budgetUsd === null ? 0 : goals.spendUsd(threadId, goal.startedAt);
    if (budgetUsd !== null && spentUsd >= budgetUsd) {
      const spent = `$${spentUsd.toFixed(2)} of $${budgetUsd}`;
      return stopGoal("budget_limited", `budget reached (${spent})`, `${spent} spent`);
    }
    const isResearch = this.#isResearch(goal, turn);
    const isDone = criteria.length > 0 && criteria.every(({ agentDone }) => agentDone);
    // Its agent waits for something, and goes on when it wakes up.
    const isWaiting = () => controller.wakeups.awaited(threadId) !== null;
    if (!isDone && !isLastTurn && isWaiting()) return;
    const isFinal = isDone || (isResearch && criteria.length > 0);
    if (isLastTurn && !isFinal) return stopAtLimit();
    if (criteria.length === 0) return;
    if (isFinal) {
      const ids = criteria.map((criterion) => criterion.id);
      if (!goals.resetForCheck(id, ids)) return;
      activity.change(threadId);
      await this.#verifiers.verify(check, isResearch ? finalMessage(turn) : undefined);
    }
    // The person may have stopped the check, or the goal itself. During a quit verifiers find no admission.
    const now = goals.live(threadId);
    if (stop.signal.aborted || controller.isClosing || now?.id !== id || now.state !== "pursuing") return;

    const outcome = goalTurnOutcome(criteria, now.criteria, isFinal);
    const { length } = criteria;
    if (outcome.kind === "scope_changed") return;
    if (outcome.kind === "achieved")
      return stopGoal("achieved", "all criteria proven", `${length}/${length} criteria proven`);
    if (outcome.kind === "awaiting_review")
      return stopGoal("paused", "awaiting human acceptance", "the remaining criteria need your review");
    if (outcome.kind === "unchecked") {
      const failures = now.criteria.flatMap(({ evidence }) => evidence?.["error"] ?? []);
      const why = String(failures[0] ?? NO_VERDICT);
      return stopGoal("paused", `could not be checked: ${why}`, `its criteria could not be checked: ${why}`);
    }
    goals.reopen(outcome.reopened);
    if (isLastTurn) return stopAtLimit();
    if (isWaiting()) return;

    const idleTurns = await this.#idleTurns(goal, now);
    if (stop.signal.aborted) return;
    if (idleTurns >= MAX_NO_PROGRESS_TURNS) {
      const advice = "no progress across consecutive turns — adjust the approach or criteria, then /goal resume";
      return stopGoal("paused", `no progress in ${idleTurns} consecutive turns`, advice);
    }
    this.#continue(turn, now);
  }

  /** Counts the turns in a row, this one included, that changed neither the files nor what is proven. */
  async #idleTurns(before: WholeGoal, now: WholeGoal): Promise<number> {
    const { goals } = this.#options.controller;
    const fingerprint = await this.#work.fingerprint(now.threadId);
    const isMoved =
      fingerprint === null ||
      fingerprint !== now.lastDiffFingerprint ||
      now.criteria.some(({ status }, index) => status !== before.criteria[index]!.status);
    const noProgressTurns = isMoved ? 0 : now.noProgressTurns + 1;
    goals.recordLoopProgress({ goalId: now.id, noProgressTurns, diffFingerprint: fingerprint });
    return noProgressTurns;
  }

  /** Sends the agent on, unless the person has already sent something. */
  #continue({ id: parentRunId, threadId }: Run, { id: goalId }: Goal): void {
    const { controller, log } = this.#options;
    const goal = controller.goals.live(threadId);
    if (controller.isClosing || goal?.id !== goalId || this.#hasNext(threadId)) return;
    try {
      const prompt = goalContinuationPrompt(goal);
      const next = controller.submitGoalContinuation({ threadId, parentRunId, goalId, prompt });
      if (!next) log(`Goal ${goalId} stopped before its next turn was queued.`);
    } catch (error) {
      if (error instanceof HeldByMode) return this.#pauseWhereHeld(goal);
      log(`Could not queue goal ${goalId}'s next turn.`, error);
      this.#stopGoal(
        goal,
        "paused",
        "Continuation could not be queued. Resume to retry.",
        "Automatic goal work paused because its next run could not be queued. Resume the goal to retry.",
      );
    }
  }

  /** Moves a goal that is still pursued, and tells the person. What they did to it meanwhile stands. */
  #stopGoal(
    { id, objective, threadId, turnsUsed }: Goal,
    state: StopState,
    reason: string,
    detail: string,
    title = ALERT_TITLES[state],
  ): void {
    const { activity, alert, controller } = this.#options;
    if (!controller.goals.markState(id, state, reason, "pursuing")) return;
    activity.change(threadId);
    alert({
      threadId,
      goalId: id,
      state,
      key: `${state}:${turnsUsed}:${Date.now()}`,
      title,
      body: `${cutText(objective, MAX_OBJECTIVE)} — ${detail}`,
    });
  }
}
