/*
 * Keeps a row for each workspace with two independent facts: its mode and its sleep mark.
 * Activating and deferring change only the mode of an existing row, sleeping and waking only the
 * mark, so neither pair loses what the other wrote. The two upserts create a row where there is
 * none; the two plain updates leave such a workspace without one.
 */
import type { SandboxModeStore, SleepMark } from "#sandbox/sandboxes/dependencies.ts";
import type { Database } from "./database.ts";

/** Whether services and apps belong to a workspace's sandbox, and why it sleeps. Without a row neither is so. */
export class SandboxRuntimeStore implements SandboxModeStore {
  readonly #sqlite: Database["sqlite"];

  constructor({ sqlite }: Pick<Database, "sqlite">) {
    this.#sqlite = sqlite;
  }

  mode(workspaceId: string): "workspace" | "full" {
    const row = this.#sqlite.prepare("SELECT mode FROM sandbox_runtime WHERE workspace_id = ?").get(workspaceId);
    return row?.["mode"] === "full" ? "full" : "workspace";
  }

  activate(workspaceId: string): void {
    this.#sqlite
      .prepare(
        `INSERT INTO sandbox_runtime (workspace_id, mode, updated_at) VALUES (?, 'full', ?)
         ON CONFLICT (workspace_id) DO UPDATE SET mode = excluded.mode, updated_at = excluded.updated_at`,
      )
      .run(workspaceId, new Date().toISOString());
  }

  /**
   * A workspace that has no row, or is in workspace mode already, matches nothing, so its
   * updated_at stays as it was.
   */
  defer(workspaceId: string): void {
    this.#sqlite
      .prepare("UPDATE sandbox_runtime SET mode = 'workspace', updated_at = ? WHERE workspace_id = ? AND mode = 'full'")
      .run(new Date().toISOString(), workspaceId);
  }

  asleep(workspaceId: string): SleepMark | null {
    const row = this.#sqlite
      .prepare("SELECT asleep_at AS at, asleep_reason AS reason FROM sandbox_runtime WHERE workspace_id = ?")
      .get(workspaceId) as { at: string | null; reason: SleepMark["reason"] | null } | undefined;
    // A missing row, or one with either column empty, counts as awake.
    return row?.at && row.reason ? { at: row.at, reason: row.reason } : null;
  }

  sleep(workspaceId: string, reason: SleepMark["reason"], at = new Date().toISOString()): void {
    // A new row starts in workspace mode. On conflict the mode is left out of the update, so a
    // full sandbox is still full after it wakes.
    this.#sqlite
      .prepare(
        `INSERT INTO sandbox_runtime (workspace_id, mode, asleep_at, asleep_reason, updated_at)
         VALUES (?1, 'workspace', ?2, ?3, ?2)
         ON CONFLICT (workspace_id) DO UPDATE
         SET asleep_at = excluded.asleep_at, asleep_reason = excluded.asleep_reason, updated_at = excluded.updated_at`,
      )
      .run(workspaceId, at, reason);
  }

  wake(workspaceId: string): void {
    this.#sqlite
      .prepare(
        `UPDATE sandbox_runtime SET asleep_at = NULL, asleep_reason = NULL, updated_at = ?
         WHERE workspace_id = ? AND asleep_at IS NOT NULL`,
      )
      .run(new Date().toISOString(), workspaceId);
  }
}
