import {
  responseAttentionNeed,
  responseAttentionSummary,
  responseClassificationPending,
} from "#lib/agent-runs/response-attention-need.ts";
import type { Log } from "#lib/log.ts";
import { threadSubject } from "#shared/notifications/subjects.ts";
import type { EndCause } from "#shared/product/run-rules.ts";
import { hasEnded } from "#shared/product/run-status.ts";
import type { Connection } from "../../storage/connection.ts";
import type { Database } from "../../storage/database.ts";
import type { Notifications } from "../../storage/notifications.ts";
import type { Run } from "../../storage/runs/run.ts";
import { CONCURRENT_ASIDE_BOT_SLUGS, IS_ASIDE, IS_MAIN_RUN, LATEST_RUN } from "../../storage/runs/run-kinds.ts";
import type { Runs } from "../../storage/runs/runs.ts";
import type { LatestRun } from "../../storage/threads/thread-rows.ts";
import type { Threads } from "../../storage/threads/threads.ts";
import type { ActivityHub } from "../../streams/activity-hub.ts";
import type { Alert, AlertSender } from "./alert-sender.ts";
import { runBlockedCopy, runOutcomeAlert } from "./run-alert-copy.ts";

export type RunNotifierOptions = {
  database: Database;
  runs: Pick<Runs, "find">;
  threads: Pick<Threads, "row">;
  notifications: Pick<Notifications, "decided" | "settle">;
  activity: ActivityHub;
  alerts: AlertSender;
  log: Log;
  /** What a finished run answered. */
  finalMessage(run: Run): string | undefined;
};

type AlertedThread = { title: string; projectName: string | null; agentSlug: string | null };

const RECOVER_WINDOW_MS = 24 * 60 * 60_000;
const RECOVERY_BATCH = 50;

/** The person knows that they quit, or made a backup. Of an engine that was lost they hear. */
const KNOWN_CAUSES: readonly (EndCause | null)[] = ["quit", "backup"];
/** A prompt that tells the person when it ends, so that earlier ones need not. */
const IS_TOLD_RUN = `${IS_MAIN_RUN} AND ifnull(end_cause, '') NOT IN ('quit', 'backup')
  AND NOT (status = 'cancelled' AND started_at IS NULL)`;

/** The last of those in a thread, waiting ones included. */
const newestOf = (threadId: string) => `
  SELECT id FROM runs WHERE thread_id = ${threadId} AND ${IS_TOLD_RUN} ${LATEST_RUN}`;

/** "again": it can't be told yet, and something will ask again. "never": the person is not to be told. */
type Verdict = "tell" | "again" | "never";

/** Tells the person when a run stops to ask them something, and when the work of a thread is over: once each. */
export class RunNotifier {
  readonly #options: RunNotifierOptions;
  readonly #sqlite: Connection;
  #following: AbortController | null = null;

  constructor(options: RunNotifierOptions) {
    this.#options = options;
    this.#sqlite = options.database.sqlite;
  }

  /** Looks at every run of which something changes, from now on. */
  start(): void {
    if (this.#following) return;
    this.#following = new AbortController();
    void this.#follow(this.#following.signal);
  }

  async #follow(signal: AbortSignal): Promise<void> {
    const isRunChange = ({ kind, runId }: { kind: string; runId?: string | undefined }) =>
      kind === "change" && runId !== undefined;
    for await (const { runId } of this.#options.activity.subscribe(isRunChange, signal)) {
      if (!signal.aborted) this.look(runId!);
    }
  }

  close(): void {
    this.#following?.abort();
  }

  /**
   * Catches up on the ends of the last day on which nothing was decided: of each thread the newest alone. Where delivery
   * waited for one, it goes on soon, and the thread is looked at after that.
   */
  recover(): void {
    this.#attempt("Could not catch up on notifications.", () => {
      const since = new Date(Date.now() - RECOVER_WINDOW_MS).toISOString();
      const ids = this.#sqlite
        .prepare(
          `SELECT id FROM runs AS ended
           WHERE parent_run_id IS NULL AND status IN ('done', 'error') AND ended_at > ?
             AND NOT EXISTS (SELECT 1 FROM notification_events WHERE key = 'run:' || ended.id)
             AND NOT EXISTS (SELECT 1 FROM thread_branches WHERE ended.id IN (recommit_run_id, merging_run_id))
             AND (${IS_ASIDE} OR id = (${newestOf("ended.thread_id")}))
           ORDER BY ended_at, rowid LIMIT ${RECOVERY_BATCH}`,
        )
        .all(since);
      for (const { id } of ids) this.look(id as string);
    });
  }

  /** `settled`: what followed the run has just ended, so its end is news whenever it was. Never fails. */
  look(runId: string, settled = false): void {
    this.#attempt(`Could not record a notification for run ${runId}.`, () => {
      const run = this.#options.runs.find(runId);
      const thread = run && this.#thread(run.threadId);
      if (!run || thread?.agentSlug) return;
      if (run.parentRunId !== null) {
        const parent = this.#options.runs.find(run.parentRunId);
        if (parent && hasEnded(parent.status)) this.#ended(parent, thread, true);
      } else if (run.status === "running") {
        if (thread) this.#asks(run, thread);
      } else if (hasEnded(run.status)) {
        this.#ended(run, thread, settled);
      }
    });
  }

  /** Looks at the thread's newest run once what followed it has ended. Never fails. */
  lookThread(threadId: string): void {
    this.#attempt(`Could not record a notification for thread ${threadId}.`, () => {
      const newest = this.#newest(threadId);
      if (newest) this.look(newest.id, true);
    });
  }

  /** Tells how a thread's goal stands now; each key once. Never fails. */
  goalAlert(goal: { threadId: string; goalId: string; state: string; key: string; title: string; body: string }): void {
    const { threadId, goalId, state, key, title, body } = goal;
    this.#attempt(`Could not record the goal notification for thread ${threadId}.`, () => {
      const alert = state === "achieved" ? "completed" : "goal_needs_you";
      this.#record(threadId, { eventKey: `goal:${goalId}:${key}`, tag: `goal:${goalId}`, title, body, alert });
      // It tells more than the end of the turn that led to it, which would take its place in the inbox.
      const turn = this.#newest(threadId);
      if (turn && hasEnded(turn.status)) this.#options.notifications.settle(`run:${turn.id}`);
    });
  }

  #needOf(run: Run): Pick<LatestRun, "attention" | "attentionSummary"> {
    const { id, mode, responseClassification: answer, threadId } = run;
    // The answer of a run that worked does not know whether that could be committed then.
    const { latestRun } = this.#options.threads.row(threadId);
    if (mode !== "asking" && latestRun?.id === id) return latestRun;
    return { attention: responseAttentionNeed(answer), attentionSummary: responseAttentionSummary(answer) };
  }

  #newest(threadId: string): Run | null {
    const newest = this.#sqlite.prepare(newestOf("?")).get(threadId);
    return newest ? this.#options.runs.find(newest["id"] as string) : null;
  }

  #asks({ id, threadId }: Run, thread: AlertedThread): void {
    const { ask, token } = this.#sqlite
      .prepare("SELECT pending_attention AS ask, pending_attention_token AS token FROM runs WHERE id = ?")
      .get(id) as { ask: string | null; token: string | null };
    if (ask !== "question" && ask !== "permission") return;
    this.#record(threadId, {
      eventKey: `block:${id}:${token ?? "-"}`,
      tag: `block:${id}`,
      ...runBlockedCopy(thread, ask),
      alert: "run_blocked",
    });
  }

  #ended(run: Run, thread: AlertedThread | null, settled: boolean): void {
    const { notifications } = this.#options;
    const eventKey = `run:${run.id}`;
    if (notifications.decided(eventKey)) return;
    const verdict = this.#verdict(run, thread);
    if (verdict === "never") notifications.settle(eventKey);
    if (verdict !== "tell" || !thread) return;
    const { attention, attentionSummary } = this.#needOf(run);
    this.#record(run.threadId, {
      eventKey,
      tag: eventKey,
      ...runOutcomeAlert({
        status: run.status === "error" ? "error" : "done",
        isQuestion: run.mode === "asking" || isAside(run),
        need: attention,
        summary: attentionSummary,
        problem: run.errorMessage,
        thread,
      }),
      eventAt: settled || run.endedAt === null ? null : Date.parse(run.endedAt),
    });
  }

  #verdict(run: Run, thread: AlertedThread | null): Verdict {
    if (run.status === "cancelled" || KNOWN_CAUSES.includes(run.endCause)) return "never";
    if (!thread) return "again";
    if (run.parentRunId !== null) return "never";
    // Nobody classifies its answer, and nothing follows it. The thread's work goes on beside it.
    if (isAside(run)) return "tell";
    const answer = run.status === "done" ? this.#options.finalMessage(run) : undefined;
    if (responseClassificationPending(run.responseClassification, answer ?? null)) return "again";
    // The newer run tells when it ends.
    if (this.#newest(run.threadId)?.id !== run.id) return "never";
    const { goesOn } = this.#options.threads.row(run.threadId);
    if (goesOn !== "later") return goesOn ? "again" : "tell";
    // An agent that only waits has not finished. It may need the person all the same.
    const { attention } = this.#needOf(run);
    return run.status === "error" || attention === "reply" || attention === "action" ? "tell" : "again";
  }

  #thread(threadId: string): AlertedThread | null {
    const thread = this.#sqlite
      .prepare(
        `SELECT threads.title, projects.name AS projectName, threads.agent_slug AS agentSlug
         FROM threads LEFT JOIN projects ON projects.id = threads.project_id WHERE threads.id = ?`,
      )
      .get(threadId);
    return (thread as AlertedThread | undefined) ?? null;
  }

  #record(threadId: string, alert: Omit<Alert, "subject">): void {
    const { activity, alerts } = this.#options;
    // Without the run: this very notifier would look at it again.
    if (alerts.send({ ...alert, subject: threadSubject(threadId) })) activity.change(threadId);
  }

  #attempt(failure: string, step: () => void): void {
    try {
      step();
    } catch (error) {
      this.#options.log(failure, error);
    }
  }
}

function isAside({ parentRunId, botSlug }: Run): boolean {
  return parentRunId === null && (CONCURRENT_ASIDE_BOT_SLUGS as readonly (string | null)[]).includes(botSlug);
}
