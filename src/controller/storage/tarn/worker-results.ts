/*
 * Lets a running coordinator turn or the person read what a commissioned worker thread has brought
 * about, and then accept or drop it. Both paths first resolve the asker to a scope key and a
 * reader id, and refuse a thread that another scope commissioned. Reading a thread at rest leaves
 * a receipt in `tarn_worker_reads` with the reader, the thread and its newest prompt. Reviewing
 * demands that same receipt, so the order is read, then review, and a newer prompt makes the old
 * receipt worthless.
 */
import type { TarnScope } from "#ipc/tarn.ts";
import type { TarnWorkerResult, TarnWorkerReview } from "#ipc/tarn-workers.ts";
import { cutText, textEnd } from "#shared/cut-text.ts";
import type { Connection } from "../connection.ts";
import type { Database } from "../database.ts";
import type { LocalGoals } from "../goals/goals.ts";
import type { Run } from "../runs/run.ts";
import type { Runs } from "../runs/runs.ts";
import type { LocalThreadWakeups } from "../thread-wakeups.ts";
import type { Thread } from "../threads/thread.ts";
import type { Threads } from "../threads/threads.ts";
import type { TarnClock } from "./clock.ts";
import { finalMessageOf } from "./final-message.ts";
import type { LocalTarn } from "./local-tarn.ts";
import { TarnRefused } from "./refused.ts";
import type { TarnScopes } from "./scopes.ts";
import { threadPath } from "./thread-link.ts";
import type { TarnTurn } from "./turn-queue.ts";
import type { WorkerContracts } from "./worker-contracts.ts";
import type { Workstream } from "./workstreams.ts";

const MOST_RUNS = 8;
const MOST_PROMPT_CHARS = 2_000;
/**
 * Bounds the JSON text of a read and, halved, each final message in it: at 30,000 an answer is
 * held to 15,000 characters, so several long answers can still overrun the whole.
 */
const USUAL_CHARS = 30_000;

/** Who asks about a worker: the run of a turn, or the person for a scope. */
export type WorkerActor = { callerRunId: string } | { scope: TarnScope };
export type KnownActor = {
  scopeKey: string;
  /** Under which it is kept what they have read. */
  readerId: string;
  turn?: TarnTurn;
};

type Review = Pick<TarnWorkerReview, "threadId" | "expectedLatestRunId" | "action" | "reason">;
type ReviewResult = { threadId: string; state: "resolved" | "dismissed"; latestRunId: string };

export type WorkerResultsOptions = {
  database: Database;
  scopes: TarnScopes;
  tarn: LocalTarn;
  contracts: WorkerContracts;
  goals: LocalGoals;
  runs: Runs;
  threads: Threads;
  wakeups: LocalThreadWakeups;
  clock: TarnClock;
};

/** What workers have brought about. Whoever accepts or drops a result has to have read it first. */
export class WorkerResults {
  readonly #options: WorkerResultsOptions;
  readonly #sqlite: Connection;

  constructor(options: WorkerResultsOptions) {
    this.#options = options;
    this.#sqlite = options.database.sqlite;
  }

  /**
   * A turn reads under its own run id, so a receipt does not carry over to the next turn, which
   * has to read again. The person has one id per installation, so theirs stays good until newer
   * direction arrives. `turn` is set in the first case only, and `owned` picks its project check
   * by that.
   */
  actor(actor: WorkerActor): KnownActor {
    const { database, scopes, tarn } = this.#options;
    if ("callerRunId" in actor) {
      const turn = tarn.forRun(actor.callerRunId);
      return { scopeKey: turn.scopeKey, readerId: actor.callerRunId, turn };
    }
    scopes.scope(actor.scope);
    return { scopeKey: scopes.key(actor.scope), readerId: `person:${database.installationId}` };
  }

  /** The worker, when the actor's scope commissioned it. */
  owned(actor: WorkerActor, threadId: string): KnownActor & { worker: Workstream; thread: Thread } {
    const { contracts, scopes, tarn, threads } = this.#options;
    const known = this.actor(actor);
    const worker = contracts.ofThread(threadId);
    // A thread that nobody commissioned gives undefined here, which cannot equal a scope key, so
    // it meets the same refusal as another scope's worker.
    if (worker?.scopeKey !== known.scopeKey) throw new TarnRefused("This conversation did not commission that thread.");
    const thread = threads.get(threadId);
    if (known.turn) tarn.authorizedProject(known.turn, thread.projectId);
    else scopes.assertProject(thread.projectId);
    return { ...known, worker, thread };
  }

  /** The worker's last prompts with their answers, and how far its contract is met. */
  read(actor: WorkerActor, threadId: string, maxChars = USUAL_CHARS): TarnWorkerResult {
    const { goals, runs } = this.#options;
    const { readerId, worker, thread } = this.owned(actor, threadId);
    const listed = this.recentPrompts(threadId, maxChars);
    const goal = worker.goalId ? goals.find(worker.goalId) : null;
    const contract = goal && {
      state: goal.state,
      budgetUsd: goal.budgetUsd,
      criteria: goal.criteria.map(({ text, status, evidence }) => ({ text, status, evidence })),
    };
    const { id, projectId, title } = thread;
    // Runs come first in the text, the newest leading. `latestRun` and `contract` also go back on
    // their own, so the caller has them even when the text is cut.
    const text = JSON.stringify({ runs: listed, thread: { id, title, projectId }, contract });
    const latestRun = listed[0] ?? null;
    // What is still at work has no result that one could have read.
    if (latestRun && runs.liveIds(threadId).length === 0)
      this.#sqlite
        .prepare("INSERT OR REPLACE INTO tarn_worker_reads (caller_run_id, thread_id, latest_run_id) VALUES (?, ?, ?)")
        .run(readerId, threadId, latestRun.id);
    return {
      latestRunId: latestRun?.id ?? null,
      text: cutText(text, maxChars),
      truncated: text.length > maxChars,
      link: threadPath(threadId),
      latestRun,
      contract,
    };
  }

  /** What was asked of a thread last, newest first, with the answers. */
  recentPrompts(threadId: string, maxChars: number) {
    // `listPrompts` goes from oldest to newest: of ten prompts the last eight are kept and come
    // out as 10, 9, down to 3.
    return this.#options.runs
      .listPrompts(threadId)
      .slice(-MOST_RUNS)
      .reverse()
      .map(({ id, status, mode, errorMessage, intent, parentRunId }) => {
        // A prompt that a working run took in may have no answer of its own, so its parent's is
        // shown.
        const finalMessage = this.finalMessage(id) ?? (parentRunId && this.finalMessage(parentRunId));
        return {
          id,
          status,
          mode,
          error: errorMessage,
          prompt: cutText(intent.prompt, MOST_PROMPT_CHARS),
          ...(finalMessage && { finalMessage: textEnd(finalMessage, Math.floor(maxChars / 2)) }),
        };
      });
  }

  finalMessage(runId: string): string | null {
    return finalMessageOf(this.#sqlite, runId) ?? null;
  }

  /** Accepts a worker's result, or drops the work. */
  review(actor: WorkerActor, { threadId, expectedLatestRunId, action, reason }: Review): ReviewResult {
    const { clock, database, goals, runs, wakeups } = this.#options;
    // The checks and the writes share one transaction, so that no verdict is stored for a state
    // that has changed in between.
    return database.transaction(() => {
      const { readerId, worker } = this.owned(actor, threadId);
      const newest = runs.listPrompts(threadId).at(-1);
      // With no prompt at all `newest` is undefined and is refused here as well, which lets the
      // lines below rely on it.
      if (newest?.id !== expectedLatestRunId)
        throw new TarnRefused("This thread has newer direction. Read it again before reviewing it.");
      if (!this.#hasRead(readerId, threadId, newest.id))
        throw new TarnRefused("Read the latest worker result before resolving or dismissing it.");
      // The receipt was written while nothing was live, but a run may have begun since, so this is
      // asked again.
      if (runs.liveIds(threadId).length > 0)
        throw new TarnRefused("This worker still has live work. Wait for it to finish or stop it before review.");
      const state = action === "resolve" ? "resolved" : "dismissed";
      const result = { threadId, state, latestRunId: newest.id } as const;
      // Repeating a verdict for the same run returns the same answer and writes nothing, so the
      // stored time and reason keep their first values. It has to come before the check below,
      // which would refuse the repeat.
      if (worker.reviewState === state && worker.reviewedRunId === newest.id) return result;
      if (worker.reviewState !== "open") throw new TarnRefused("This workstream has already been reviewed.");

      if (state === "resolved") this.#assertAchieved(worker, newest);
      else {
        // Dropped work must not start again by itself, so its goal is cleared and its pending
        // wake-ups end. Accepting leaves both alone.
        goals.clear(threadId);
        wakeups.cancelAll(threadId, "this work is not needed any more");
      }
      const now = clock.instant();
      this.#sqlite
        .prepare(
          `UPDATE tarn_workstreams SET review_state = ?, reviewed_run_id = ?, review_reason = ?, resolved_at = ?,
             dismissed_at = ? WHERE id = ?`,
        )
        .run(
          state,
          newest.id,
          reason,
          state === "resolved" ? now : null,
          state === "dismissed" ? now : null,
          worker.id,
        );
      return result;
    });
  }

  #assertAchieved({ goalId }: Workstream, newest: Run): void {
    const { goals, runs } = this.#options;
    // A working run may have taken the newest prompt in.
    const result = newest.parentRunId ? runs.get(newest.parentRunId) : newest;
    if (result.status !== "done")
      throw new TarnRefused(
        "Only completed work can be resolved. Dismiss unsuccessful work after reviewing its result.",
      );
    // Without a goal a finished run is enough. With one, the goal must be achieved and have at
    // least one criterion, since `every` is true for an empty list.
    const goal = goalId ? goals.find(goalId) : null;
    if (!goal) return;
    // What was asked there since undoes no proof: whoever accepts the work has read that, too.
    const isProven =
      goal.state === "achieved" && goal.criteria.length > 0 && goal.criteria.every(({ status }) => status === "proven");
    if (!isProven)
      throw new TarnRefused(
        "The work contract is not verified. Resolve its acceptance criteria through goal verification or human criterion review first.",
      );
  }

  #hasRead(readerId: string, threadId: string, runId: string): boolean {
    const read = this.#sqlite.prepare(
      "SELECT 1 FROM tarn_worker_reads WHERE caller_run_id = ? AND thread_id = ? AND latest_run_id = ?",
    );
    return read.get(readerId, threadId, runId) !== undefined;
  }
}
