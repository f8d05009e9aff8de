import { runIntentSchema } from "#ipc/runs.ts";
import { isReadOnlyThread, modeFromAgent } from "#lib/agent-runs/mode-resolution.ts";
import type { RunKind } from "#shared/product/run-rules.ts";
import { RUN_RULES } from "#shared/product/run-rules.ts";
import { Refusal } from "#shared/refusal.ts";
import type { Database } from "../storage/database.ts";
import { GoalConflict } from "../storage/goal-conflict.ts";
import type { LocalGoals } from "../storage/goals/goals.ts";
import { isResearchGoal } from "../storage/goals/research-goals.ts";
import { goalContinuationRunId } from "../storage/runs/derived-run-ids.ts";
import type { GithubFollowUp } from "../storage/runs/github-follow-ups.ts";
import type { AcceptedRun } from "../storage/runs/new-runs.ts";
import type { Run } from "../storage/runs/run.ts";
import { IS_MAIN_RUN } from "../storage/runs/run-kinds.ts";
import type { Runs } from "../storage/runs/runs.ts";
import type { Threads } from "../storage/threads/threads.ts";
import type { Admission } from "./admission.ts";
import type { Listeners } from "./listeners.ts";

/** The next turn of a standing goal. */
export type GoalTurn = {
  /** The turn that has finished. */
  parentRunId: string;
  threadId: string;
  goalId: string;
  prompt: string;
};

/** One fire of a wake-up or a schedule. */
export type WakeupFire = {
  runId: string;
  threadId: string;
  prompt: string;
  /** The run that had set it. */
  setterRunId?: string | undefined;
  /** Takes the fire for this run; false when it was cancelled or taken before. */
  claim(): boolean;
};

/** What the delivery of a thread's work needs an agent for. */
export type DeliveryRun = {
  runId: string;
  threadId: string;
  prompt: string;
  /** It follows from what the application did by itself. */
  unasked?: boolean;
};

export type ReviewFix = {
  runId: string;
  reviewedRunId: string;
  engineId: string | undefined;
  prompt: string;
  /** Nobody has pressed for it. */
  unasked: boolean;
  /** The fix that had ended before its work was done. */
  replaces?: string | undefined;
};

export type NewGithubFollowUp = GithubFollowUp & {
  threadId: string;
  /** Notes that the event has its answer. Both are stored or neither, so that no restart answers it again. */
  handled?(): void;
};

/** Declines to send what the system itself had asked for again. */
class RepeatRefused extends Refusal {}

/** Declines work that changes files by itself where the person has set the thread to answer or to plan only. */
export class HeldByMode extends Refusal {
  constructor() {
    super("This thread is set to answer or to plan only. Choose another mode first.");
  }
}

type AutomationRunsOptions = {
  admission: Admission;
  database: Database;
  runs: Runs;
  threads: Threads;
  goals: Pick<LocalGoals, "live" | "pursuing" | "resumeWithRun">;
  listeners: Pick<Listeners, "notifyAccepted">;
};

const REPEATABLE: readonly string[] = ["error", "cancelled"];

/**
 * The prompts that the system sends to threads by itself. Each is accepted in one go, so no close can come in between
 * and nothing needs to be admitted.
 */
export class AutomationRuns {
  readonly #options: AutomationRunsOptions;

  constructor(options: AutomationRunsOptions) {
    this.#options = options;
  }

  /** Takes the thread's stopped goal up again with a run. `busy` tells that a stage holds the thread. */
  resumeGoalRun(threadId: string, busy: boolean): string {
    const { admission, database, goals, listeners, runs } = this.#options;
    admission.assertOpen();
    const engine = this.#latestEngine(threadId);
    if (!engine) throw new GoalConflict("Choose a model and submit /goal resume to continue.");
    if (busy) throw new GoalConflict("Wait for the current work to stop before resuming the goal.");
    const runId = runs.newId();
    const prompt = "Continue working toward the standing goal.";
    const mode = this.#goalMode(threadId, goals.live(threadId)?.id);
    const intent = runIntentSchema.parse({ prompt, mode, ...engine });
    database.transaction(() => {
      runs.insert(runId, threadId, intent, [], { kind: "goal-turn" });
      goals.resumeWithRun(threadId, runId, false);
    });
    listeners.notifyAccepted(threadId);
    return runId;
  }

  /** Accepts the goal's next turn, once for each finished one. Null when the goal is no longer pursued. */
  submitGoalContinuation({ parentRunId, threadId, goalId, prompt }: GoalTurn): string | null {
    const { admission, goals, runs } = this.#options;
    admission.assertOpen();
    const runId = goalContinuationRunId(parentRunId);
    const finished = runs.get(parentRunId);
    const mode = this.#goalMode(threadId, goalId);
    const intent = runIntentSchema.parse({ prompt, mode, ...this.#modelOf(finished) });
    return this.#accept(threadId, () => {
      const earlier = runs.find(runId);
      if (earlier) return { run: earlier, replay: true };
      return goals.pursuing(goalId) ? runs.insertAutomation(runId, threadId, intent, { kind: "goal-turn" }) : null;
    });
  }

  /** Accepts the run of a wake-up, with the model of the thread's latest prompt. Null when the fire is not for it. */
  submitWakeupRun({ runId, threadId, prompt, setterRunId, claim }: WakeupFire): string | null {
    const { admission, runs, threads } = this.#options;
    admission.assertOpen();
    const setter = setterRunId ? runs.find(setterRunId) : null;
    const { modeSetting } = threads.get(threadId);
    const intent = runIntentSchema.parse({
      prompt,
      mode: modeFromAgent({ sourceMode: setter?.mode ?? null, threadModeSetting: modeSetting }),
      ...this.#latestModel(threadId),
    });
    return this.#accept(threadId, () =>
      runs.find(runId) || !claim() ? null : runs.insertAutomation(runId, threadId, intent, { kind: "wakeup" }),
    );
  }

  /** Accepts what the delivery of the thread's work needs an agent for, with the model of the thread's latest prompt. */
  submitDeliveryRun({ prompt, runId, threadId, unasked }: DeliveryRun): void {
    const { admission, runs, threads } = this.#options;
    admission.assertOpen();
    if (unasked && isReadOnlyThread(threads.get(threadId).modeSetting)) throw new HeldByMode();
    const intent = runIntentSchema.parse({ prompt, mode: "implementing", ...this.#latestModel(threadId) });
    this.#accept(threadId, () => runs.insertAutomation(runId, threadId, intent, { kind: "delivery" }));
  }

  /** Accepts the revision of an artifact that the person asked for, after the thread's current work. Once for each id. */
  submitArtifactRevision({ runId, threadId, prompt }: { runId: string; threadId: string; prompt: string }): void {
    const { admission, runs } = this.#options;
    admission.assertOpen();
    const engine = this.#latestEngine(threadId);
    const intent = runIntentSchema.parse({ prompt, mode: "planning", queueIntent: "next_task", ...engine });
    this.#accept(threadId, () => {
      const earlier = runs.find(runId);
      return earlier
        ? { run: earlier, replay: true }
        : runs.insertAutomation(runId, threadId, intent, { kind: "page-revision" });
    });
  }

  /** Accepts the repair of what a review found, by whoever did the reviewed work, and gives its run. */
  submitReviewFix({ engineId, prompt, replaces, reviewedRunId, runId, unasked }: ReviewFix): Run {
    const { admission, runs } = this.#options;
    admission.assertOpen();
    const reviewed = runs.get(reviewedRunId);
    if (unasked) this.#assertMayChange(reviewed.threadId, "review-fix");
    const model = { ...this.#modelOf(reviewed), engineId };
    const intent = runIntentSchema.parse({ prompt, mode: "implementing", ...model });
    const purpose = { kind: "review-fix", ...(replaces && { replaces }) } as const;
    this.#accept(reviewed.threadId, () => runs.insertAutomation(runId, reviewed.threadId, intent, purpose));
    return runs.get(runId);
  }

  /** Accepts the answer to an event of the thread's pull request. */
  submitGithubFollowUp({ threadId, prompt, githubContext, handled }: NewGithubFollowUp): string {
    const { admission, database, listeners, runs, threads } = this.#options;
    admission.assertOpen();
    const runId = runs.newId();
    const selection = threads.starterChoices(threadId)?.modelSelection;
    const selected = selection?.kind === "model" ? { engineId: selection.engineId } : {};
    const engine = this.#latestEngine(threadId) ?? selected;
    const intent = runIntentSchema.parse({ prompt, mode: "implementing", ...engine });
    database.transaction(() => {
      runs.insertGithubFollowUp(runId, threadId, intent, githubContext);
      handled?.();
    });
    listeners.notifyAccepted(threadId);
    return runId;
  }

  /**
   * Sends a prompt of the system's own again that ended before its work was done. The new run is for the same: whoever
   * waits for the ended one hears of this.
   */
  repeat(runId: string, { unasked = false }: { unasked?: boolean } = {}): string {
    const { admission, database, goals, listeners, runs } = this.#options;
    admission.assertOpen();
    const ended = runs.get(runId);
    const { botSlug, githubContext, id: replaces, intent, kind, threadId } = ended;
    const isOurs = RUN_RULES[kind].words === "tarnwick" && !botSlug;
    if (!isOurs || !REPEATABLE.includes(ended.status) || runs.latestFor(runId)?.id !== runId)
      throw new RepeatRefused("This prompt can't be sent again.");
    if (kind === "goal-turn") {
      const goal = goals.live(threadId);
      if (unasked && goal?.state !== "pursuing") throw new RepeatRefused("The goal of this turn is no longer pursued.");
      this.#goalMode(threadId, goal?.id);
    } else if (unasked) this.#assertMayChange(threadId, kind);
    const again = runs.newId();
    const asked = runIntentSchema.parse({ ...intent, mode: ended.mode ?? intent.mode, ...this.#modelOf(ended) });
    database.transaction(() => {
      runs.insertAutomation(again, threadId, asked, { kind, replaces });
      if (githubContext) runs.saveGithubContext(again, githubContext);
    });
    listeners.notifyAccepted(threadId);
    return again;
  }

  #assertMayChange(threadId: string, kind: RunKind): void {
    const { modeSetting } = this.#options.threads.get(threadId);
    if (RUN_RULES[kind].inAskOrPlan === "held" && isReadOnlyThread(modeSetting)) throw new HeldByMode();
  }

  /** What the own agent asked a thread to find out goes on as it began. All other goals change files. */
  #goalMode(threadId: string, goalId: string | undefined): "asking" | "implementing" {
    const { database } = this.#options;
    if (goalId && isResearchGoal(database, threadId, goalId)) return "asking";
    this.#assertMayChange(threadId, "goal-turn");
    return "implementing";
  }

  #accept(threadId: string, store: () => AcceptedRun | null): string | null {
    const { database, listeners } = this.#options;
    const accepted = database.transaction(store);
    if (!accepted) return null;
    if (!accepted.replay) listeners.notifyAccepted(threadId);
    return accepted.run.id;
  }

  #latestModel(threadId: string) {
    const { runs } = this.#options;
    const latest = runs.listForThread(threadId).findLast(({ botSlug, intent }) => !botSlug && intent.engineId);
    return latest ? this.#modelOf(latest) : {};
  }

  /** As the person chose it, with the environment of the terminal that the prompt came from. */
  #modelOf(run: Run) {
    const { engineId, model, reasoningLevel, speed } = run.intent;
    return { engineId, model, reasoningLevel, speed, shellEnv: this.#options.runs.shellEnvOf(run) };
  }

  /** The same with the engine that the thread's newest main run was given, whoever chose it. */
  #latestEngine(threadId: string) {
    const { database, runs } = this.#options;
    const run = database.sqlite
      .prepare(
        `SELECT id, engine_id AS engineId FROM runs
         WHERE thread_id = ? AND ${IS_MAIN_RUN} AND engine_id IS NOT NULL
         ORDER BY submitted_at DESC, rowid DESC LIMIT 1`,
      )
      .get(threadId) as { id: string; engineId: string } | undefined;
    return run && { ...this.#modelOf(runs.get(run.id)), engineId: run.engineId };
  }
}
