import { withoutSummons } from "#lib/forum-agents/summons.ts";
import { cutText } from "#shared/cut-text.ts";
import type { Connection } from "../connection.ts";
import type { Database } from "../database.ts";
import type { LocalForum } from "../forum/forum.ts";
import type { GoalState } from "../goals/goal.ts";
import type { LocalGoals } from "../goals/goals.ts";
import { IS_ENDED, RUN_ORDER } from "../runs/run-kinds.ts";
import { selectRunIds } from "../runs/run-rows.ts";
import type { Runs } from "../runs/runs.ts";
import type { Threads } from "../threads/threads.ts";
import type { ScopeTopics } from "./scope-topics.ts";
import type { TarnScopes } from "./scopes.ts";
import { threadLink } from "./thread-link.ts";
import type { TurnQueue } from "./turn-queue.ts";
import type { Workstream } from "./workstreams.ts";
import { isKept, selectWorkstreams } from "./workstreams.ts";

/** Writes what the application tells the conversation by itself. */
export const REPORTER = { botSlug: "tarnwick" };
const MOST_QUESTION_CHARS = 8_000;
const MOST_REPORT_CHARS = 55_000;

const GOAL_ENDS: Readonly<Record<Exclude<GoalState, "pursuing">, string>> = {
  achieved: "achieved",
  unmet: "unmet",
  paused: "paused",
  budget_limited: "paused at its limit",
};

/** The person's and Tarn's prompts to a worker, without what its runs do on the side. */
const IS_WORK = "parent_run_id IS NULL AND bot_slug IS NULL";
const IS_OF_WORKER = "thread_id IN (SELECT thread_id FROM tarn_workstreams WHERE stopped = 0)";

export type WorkerReportsOptions = {
  database: Database;
  scopes: TarnScopes;
  goals: Pick<LocalGoals, "find">;
  topics: ScopeTopics;
  turns: TurnQueue;
  forum: LocalForum;
  runs: Runs;
  threads: Threads;
};

/**
 * Tells a conversation how its workers fare: what they ask, and how each of their runs ended. Each is told once, and
 * queues the turn that looks into it.
 */
export class WorkerReports {
  readonly #options: WorkerReportsOptions;
  readonly #sqlite: Connection;

  constructor(options: WorkerReportsOptions) {
    this.#options = options;
    this.#sqlite = options.database.sqlite;
  }

  /** Tells of the question on which a run waits. False when there is none to tell. */
  recordQuestion(runId: string): boolean {
    const { runs, scopes, threads } = this.#options;
    const run = this.#sqlite
      .prepare(
        `SELECT thread_id AS threadId, pending_attention_token AS token FROM runs
         WHERE id = ? AND ${IS_WORK} AND ${IS_ASKING} AND pending_attention_token IS NOT NULL`,
      )
      .get(runId) as { threadId: string; token: string } | undefined;
    if (!run) return false;
    const { threadId, token } = run;
    const worker = this.#worker(threadId);
    if (worker?.reviewState !== "open" || !scopes.ofKey(worker.scopeKey)?.enabled) return false;
    const isTold = this.#sqlite.prepare(
      "SELECT 1 FROM tarn_worker_questions WHERE workstream_id = ? AND run_id = ? AND token = ?",
    );
    const question = isTold.get(worker.id, runId, token) ? null : runs.pendingQuestion(runId, token);
    if (!question) return false;

    const text = question.sandboxSecret
      ? "A secure value is required. Open the worker thread to respond through its secure input."
      : cutText(question.prompt, MOST_QUESTION_CHARS);
    const body = [
      `Worker question: ${threadLink(threads.get(threadId).title, threadId)} is waiting for an answer.`,
      text,
      "Read the worker context before responding. This event does not authorize new work or answer the question.",
    ].join("\n\n");
    this.#tell(worker, { body }, (postId) => {
      this.#sqlite
        .prepare("INSERT INTO tarn_worker_questions (workstream_id, run_id, token, post_id) VALUES (?, ?, ?, ?)")
        .run(worker.id, runId, token, postId);
    });
    return true;
  }

  /** Tells of every question on which a worker waits. */
  recordQuestions(): void {
    for (const runId of selectRunIds(this.#sqlite, `${IS_WORK} AND ${IS_ASKING} AND ${IS_OF_WORKER}`))
      this.recordQuestion(runId);
  }

  /** Tells how a worker's run ended, with its answer or what failed. False when there is nothing to tell. */
  report(runId: string, finalMessage: string | null): boolean {
    const run = this.#options.runs.find(runId);
    if (!run || this.#unreported("AND worker.thread_id = ? AND runs.id = ?", run.threadId, runId).length === 0)
      return false;
    const { errorMessage, status, threadId } = run;
    const worker = this.#worker(threadId)!;
    const link = threadLink(this.#options.threads.get(threadId).title, threadId);
    const text =
      (status !== "error" && finalMessage?.trim()) || errorMessage || "Inspect the thread for its current state.";
    const end = `Worker update: ${link} ended with status ${status}.${this.#goalOf(worker)}`;
    const body = cutText(`${end}\n\n${text}`, MOST_REPORT_CHARS);
    // Whoever has reviewed the run already has nothing to look into.
    const isNews = worker.reviewedRunId !== runId;
    this.#tell(worker, { body, sourceRunId: runId, isNews }, () => {
      const told = this.#sqlite.prepare("INSERT INTO tarn_worker_outcomes (workstream_id, run_id) VALUES (?, ?)");
      // What it came to by now is told. Each turn on the way there is not.
      for (const { id } of this.#unreported("AND worker.id = ?", worker.id)) told.run(worker.id, id);
      this.#sqlite.prepare("UPDATE tarn_workstreams SET reported_run_id = ? WHERE id = ?").run(runId, worker.id);
    });
    return true;
  }

  /** The newest run of each worker of whose end no conversation has heard. */
  unreportedRunIds(): string[] {
    return [...new Map(this.#unreported("").map(({ id, threadId }) => [threadId, id])).values()];
  }

  /** How the worker's goal stands, which says more than the end of its last turn. */
  #goalOf({ goalId }: Workstream): string {
    const goal = goalId ? this.#options.goals.find(goalId) : null;
    if (!goal || goal.state === "pursuing") return "";
    return ` Its goal is ${GOAL_ENDS[goal.state]}${goal.stopReason ? ` (${goal.stopReason})` : ""}.`;
  }

  /**
   * What comes after the review is no work of Tarn's any more. Looks at the runs of workers alone: there are many others.
   */
  #unreported(condition: string, ...values: string[]): { id: string; threadId: string }[] {
    return this.#sqlite
      .prepare(
        `SELECT runs.id, runs.thread_id AS threadId FROM tarn_workstreams AS worker CROSS JOIN runs ON runs.thread_id = worker.thread_id
         WHERE stopped = 0 AND ${isKept("worker")} AND (review_state = 'open' OR runs.id = reviewed_run_id) AND ${IS_WORK} AND ${IS_ENDED} ${condition}
           AND NOT EXISTS (SELECT 1 FROM tarn_worker_outcomes WHERE workstream_id = worker.id AND run_id = runs.id)
         ORDER BY ${RUN_ORDER}, submitted_at, runs.rowid`,
      )
      .all(...values) as { id: string; threadId: string }[];
  }

  #worker(threadId: string): Workstream | undefined {
    return selectWorkstreams(this.#sqlite, "thread_id = ? AND stopped = 0", threadId)[0];
  }

  #tell(
    { scopeKey, topicId }: Workstream,
    { body, isNews = true, ...post }: { body: string; sourceRunId?: string; isNews?: boolean },
    inserted: (postId: string) => void,
  ): void {
    const { forum, topics, turns } = this.#options;
    forum.reply({ topicId, author: REPORTER, ...post, body: withoutSummons(body) }, (postId) => {
      inserted(postId);
      if (isNews) turns.add({ scopeKey, postId, humanPostId: topics.newestHumanPostId(topicId), origin: "worker" });
    });
  }
}

const IS_ASKING = "status = 'running' AND pending_attention = 'question'";
