import { COORDINATOR_BOT } from "#lib/bots/coordination-agents.ts";
import type { Connection } from "../connection.ts";
import type { Database } from "../database.ts";
import { IS_LIVE } from "../runs/run-kinds.ts";
import { selectRunIds } from "../runs/run-rows.ts";
import type { LocalThreadWakeups } from "../thread-wakeups.ts";
import type { LocalTarnAutonomy } from "./autonomy.ts";
import type { TarnClock } from "./clock.ts";
import { TarnRefused } from "./refused.ts";
import type { ScopeTopics } from "./scope-topics.ts";
import type { TarnScopes } from "./scopes.ts";
import type { TarnTurn, TurnQueue } from "./turn-queue.ts";
import { IS_AFTER_WORK, selectWorkstreams } from "./workstreams.ts";

export type TurnAuthorityOptions = {
  database: Database;
  scopes: TarnScopes;
  topics: ScopeTopics;
  turns: TurnQueue;
  autonomy: LocalTarnAutonomy;
  wakeups: LocalThreadWakeups;
  clock: TarnClock;
};

/** What a turn may do: only while it is live, only in its scope, and nothing that the person has stopped. */
export class TurnAuthority {
  readonly #options: TurnAuthorityOptions;
  readonly #sqlite: Connection;

  constructor(options: TurnAuthorityOptions) {
    this.#options = options;
    this.#sqlite = options.database.sqlite;
  }

  /** The live turn that the run carries out. */
  forRun(runId: string): TarnTurn {
    const { scopes, turns } = this.#options;
    const turn = turns.ofRun(runId);
    const isLive = this.#sqlite
      .prepare("SELECT 1 FROM runs WHERE id = ? AND status = 'running' AND bot_slug = ?")
      .get(runId, COORDINATOR_BOT);
    if (turn?.status !== "running" || !isLive || !scopes.ofKey(turn.scopeKey)?.enabled)
      throw new TarnRefused("Only a running Tarn coordinator turn may use this tool.");
    return turn;
  }

  /** The device's turns may act in every project, others only in their own. */
  authorizedProject(turn: TarnTurn, projectId: string): void {
    const { scopes } = this.#options;
    const { projectId: own = projectId } = scopes.scopeOf(turn);
    if (own !== projectId) throw new TarnRefused("That project is outside this conversation.");
    scopes.assertProject(projectId);
  }

  /** Refuses new work that the person does not want: after a stop it takes a newer word of theirs. */
  assertMayCommission(turn: TarnTurn): void {
    this.#options.autonomy.assertMutationAllowed(turn);
    const stop = this.#sqlite
      .prepare(
        `SELECT 1 FROM tarn_workstreams
         WHERE scope_key = :scopeKey AND user_stopped_at IS NOT NULL AND ${placeOf(":humanPostId")} <= ${placeOf("stop_human_post_id")}
         LIMIT 1`,
      )
      .get({ scopeKey: turn.scopeKey, humanPostId: turn.humanPostId });
    if (stop)
      throw new TarnRefused(
        "The person stopped commissioned work after this direction. Wait for new human direction before starting more work.",
      );
  }

  /**
   * Notes it when the person stops a worker's work with a run. Call it before that run is cancelled. What only waits behind
   * other work is taken back and stops nothing, and what they ask there by themselves after the work is their own. Gives the
   * other runs of the work, which wait and would go on with it: they are the caller's to cancel.
   */
  runStopped(runId: string): string[] {
    const work = this.#sqlite
      .prepare(
        `SELECT runs.thread_id AS threadId FROM runs JOIN tarn_workstreams AS worker USING (thread_id)
           LEFT JOIN thread_goals AS goal ON goal.id = goal_id
         WHERE runs.id = ? AND parent_run_id IS NULL AND bot_slug IS NULL AND ${IS_LIVE} AND NOT ${IS_AFTER_WORK}
           AND (status <> 'queued' OR purpose <> 'prompt' AND NOT EXISTS (
             SELECT 1 FROM runs AS other WHERE other.thread_id = worker.thread_id AND other.id <> runs.id AND other.${IS_LIVE}))`,
      )
      .get(runId);
    if (!work) return [];
    const threadId = work["threadId"] as string;
    this.markUserStopped(threadId);
    const ofWork = "parent_run_id IS NULL AND bot_slug IS NULL AND purpose <> 'prompt'";
    return selectRunIds(this.#sqlite, `thread_id = ? AND status = 'queued' AND id <> ? AND ${ofWork}`, threadId, runId);
  }

  /** Notes that the person stopped a worker, unless its work is over and done with. */
  markUserStopped(threadId: string): void {
    const { clock, topics, wakeups } = this.#options;
    const [worker] = selectWorkstreams(
      this.#sqlite,
      "thread_id = ? AND stopped = 0 AND review_state = 'open'",
      threadId,
    );
    if (!worker) return;
    wakeups.cancelAll(threadId, "you stopped this work");
    this.#sqlite
      .prepare("UPDATE tarn_workstreams SET stopped = 1, user_stopped_at = ?, stop_human_post_id = ? WHERE id = ?")
      .run(clock.instant(), topics.newestHumanPostId(worker.topicId), worker.id);
  }
}

/** The place of a post among all, 0 without one. */
const placeOf = (postId: string) => `ifnull((SELECT rowid FROM forum_posts WHERE id = ${postId}), 0)`;
