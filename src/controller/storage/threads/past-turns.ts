import type { Log } from "#lib/log.ts";
import type { Database } from "../database.ts";
import { CLEANUP_MESSAGE, reclaimWorkspace } from "../reclaim-workspace.ts";
import { IS_LIVE } from "../runs/run-kinds.ts";

/**
 * Holds for the row of a hidden thread whose bot has had its turn. One in which the person went on stays as any other
 * thread.
 */
export const IS_PAST_TURN = `
  threads.agent_slug IS NOT NULL
  AND NOT EXISTS (SELECT 1 FROM runs WHERE thread_id = threads.id AND (${IS_LIVE} OR bot_slug IS NULL))`;

export function isPastTurn({ sqlite }: Pick<Database, "sqlite">, threadId: string): boolean {
  return sqlite.prepare(`SELECT 1 FROM threads WHERE id = ? AND ${IS_PAST_TURN}`).get(threadId) !== undefined;
}

/** Deletes the copies that bots had for their turns, once their containers are gone. It never fails. */
export async function reclaimPastTurns(database: Database, log: Log): Promise<void> {
  try {
    const left = database.sqlite
      .prepare(
        `SELECT workspaces.id FROM workspaces JOIN threads ON threads.id = workspaces.thread_id
         WHERE ${IS_PAST_TURN} AND workspaces.status <> 'preparing' AND ifnull(workspaces.error, '') <> ?
           AND NOT EXISTS (SELECT 1 FROM sandboxes WHERE workspace_id = workspaces.id AND phase <> 'removed')`,
      )
      .all(CLEANUP_MESSAGE);
    for (const { id } of left) await reclaimWorkspace(database, id as string);
  } catch (error) {
    log("Could not remove the copy of a bot's turn. The next look tries again.", error);
  }
}
