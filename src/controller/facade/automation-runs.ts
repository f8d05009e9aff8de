import { runIntentSchema } from "#ipc/runs.ts";
import { modeFromAgent } from "#lib/agent-runs/mode-resolution.ts";
import type { Database } from "../storage/database.ts";
import { GoalConflict } from "../storage/goal-conflict.ts";
import type { LocalGoals } from "../storage/goals/goals.ts";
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

export type ReviewFix = {
  runId: string;
  reviewedRunId: string;
  engineId: string | undefined;
  prompt: string;
};

export type NewGithubFollowUp = GithubFollowUp & {
  threadId: string;
  /** Notes that the event has its answer. Both are stored or neither, so that no restart answers it again. */
  handled?(): void;
};

type AutomationRunsOptions = {
  admission: Admission;
  database: Database;
  runs: Runs;
  threads: Threads;
  goals: Pick<LocalGoals, "pursuing" | "resumeWithRun">;
  listeners: Pick<Listeners, "notifyAccepted">;
};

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
    const intent = runIntentSchema.parse({ prompt, mode: "implementing", ...engine });
    database.transaction(() => {
      runs.insert(runId, threadId, intent);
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
    const isResearch = finished.mode === "asking" && this.#isWorkstream(threadId, goalId);
    const mode = isResearch ? "asking" : "implementing";
    const intent = runIntentSchema.parse({ prompt, mode, ...this.#modelOf(finished) });
    return this.#accept(threadId, () => {
      const earlier = runs.find(runId);
      if (earlier) return { run: earlier, replay: true };
      return goals.pursuing(goalId) ? runs.insertAutomation(runId, threadId, intent) : null;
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
      runs.find(runId) || !claim() ? null : runs.insertAutomation(runId, threadId, intent),
    );
  }

  /** Accepts what the delivery of the thread's work needs an agent for, with the model of the thread's latest prompt. */
  submitDeliveryRun({ runId, threadId, prompt }: { runId: string; threadId: string; prompt: string }): void {
    const { admission, runs } = this.#options;
    admission.assertOpen();
    const intent = runIntentSchema.parse({ prompt, mode: "implementing", ...this.#latestModel(threadId) });
    this.#accept(threadId, () => runs.insertAutomation(runId, threadId, intent));
  }

  /** Accepts the revision of an artifact that the person asked for, after the thread's current work. Once for each id. */
  submitArtifactRevision({ runId, threadId, prompt }: { runId: string; threadId: string; prompt: string }): void {
    const { admission, runs } = this.#options;
    admission.assertOpen();
    const engine = this.#latestEngine(threadId);
    const intent = runIntentSchema.parse({ prompt, mode: "planning", queueIntent: "next_task", ...engine });
    this.#accept(threadId, () => {
      const earlier = runs.find(runId);
      return earlier ? { run: earlier, replay: true } : runs.insertAutomation(runId, threadId, intent);
    });
  }

  /** Accepts the repair of what a review found, by whoever did the reviewed work, and gives its run. */
  submitReviewFix({ engineId, prompt, reviewedRunId, runId }: ReviewFix): Run {
    const { admission, runs } = this.#options;
    admission.assertOpen();
    const reviewed = runs.get(reviewedRunId);
    const model = { ...this.#modelOf(reviewed), engineId };
    const intent = runIntentSchema.parse({ prompt, mode: "implementing", ...model });
    this.#accept(reviewed.threadId, () => runs.insertAutomation(runId, reviewed.threadId, intent));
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
    const { engineId, model, reasoningLevel } = run.intent;
    return { engineId, model, reasoningLevel, shellEnv: this.#options.runs.shellEnvOf(run) };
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

  /** Whether the own agent set this goal for a thread that it commissioned. */
  #isWorkstream(threadId: string, goalId: string): boolean {
    const { sqlite } = this.#options.database;
    const workstream = "SELECT 1 FROM tarn_workstreams WHERE thread_id = ? AND goal_id = ?";
    return sqlite.prepare(workstream).get(threadId, goalId) !== undefined;
  }
}
