/*
 * Reads the projects, threads, human posts, workstreams and stages that a scope covers, adds two
 * settings, and reduces it all to one SHA-256 hash. Callers can only compare the result for
 * equality, so the same data must give the same text; that is why each list is read in a fixed
 * order.
 */
import { createHash } from "node:crypto";
import type { TarnAutonomySettings } from "#ipc/tarn-autonomy.ts";
import type { Connection } from "../connection.ts";

type SnapshotScope = {
  scopeKey: string;
  /** Null for all of the device's. */
  projectId: string | null;
  /**
   * Only `direction` and `autonomy` enter the hash. A new cadence or spending cap does not make
   * the state look changed.
   */
  settings: TarnAutonomySettings;
};

/** A hash of all that a review could react to: while it stays the same, there is nothing new to look at. */
export function projectSnapshot(sqlite: Connection, { scopeKey, projectId, settings }: SnapshotScope): string {
  const rows = (query: string) => sqlite.prepare(query).all({ projectId });
  const ofScope = (query: string) => sqlite.prepare(query).all({ scopeKey });
  // Posts count only when a user wrote them, so the agents' own posts are not news. An edited body
  // is, and so is a thread's latest run when it passes from running to done.
  const state = {
    projects: rows(`SELECT id, name, removed_at FROM projects WHERE id IN (${PROJECTS}) ORDER BY id`),
    threads: rows(
      `SELECT id, title, updated_at, archived_at,
         (SELECT id || ':' || status || ':' || ifnull(pending_attention, '') FROM runs
          WHERE thread_id = threads.id AND parent_run_id IS NULL AND bot_slug IS NULL
          ORDER BY submitted_at DESC, rowid DESC LIMIT 1) AS latest
       FROM threads WHERE agent_slug IS NULL AND project_id IN (${PROJECTS}) ORDER BY id`,
    ),
    posts: rows(
      `SELECT id, body, edited_at FROM forum_posts
       WHERE author_user_id IS NOT NULL AND topic_id IN (SELECT id FROM forum_topics WHERE project_id IN (${PROJECTS}))
       ORDER BY rowid`,
    ),
    contracts: ofScope(
      `SELECT worker.id, review_state, stopped, goal.state, goal.id AS goal_id, criterion.id AS criterion_id,
         criterion.status, evidence_json, last_checked_run_id
       FROM tarn_workstreams AS worker LEFT JOIN thread_goals AS goal ON goal.id = worker.goal_id
         LEFT JOIN thread_goal_criteria AS criterion ON criterion.goal_id = goal.id
       WHERE scope_key = :scopeKey ORDER BY worker.id, ordinal`,
    ),
    stages: ofScope(
      `SELECT id, status, pending_attention, bot_slug FROM runs
       WHERE parent_run_id > '' AND thread_id IN (SELECT thread_id FROM tarn_workstreams WHERE scope_key = :scopeKey)
       ORDER BY id`,
    ),
    direction: settings.direction,
    autonomy: settings.autonomy,
  };
  // The text follows the order of the keys above. Adding or moving one changes every hash, and
  // each stored snapshot then counts as outdated once.
  return createHash("sha256").update(JSON.stringify(state)).digest("hex");
}

/**
 * Null lets all projects through except internal ones, such as the one behind the device's
 * conversation. Removed projects stay in, so that a removal shows up through `removed_at`.
 */
const PROJECTS = "SELECT id FROM projects WHERE internal_kind IS NULL AND (:projectId IS NULL OR id = :projectId)";
