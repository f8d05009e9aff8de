import { dirname } from "node:path";
import { lstatIfPresent, syncDirectory } from "../base/paths.ts";
import { removeFolder } from "../base/remove-folder.ts";
import type { Database } from "./database.ts";
import { UncommittedThreads } from "./delivery/uncommitted-threads.ts";
import { paths } from "./disk-usage.ts";
import { ArtifactFiles } from "./media/artifact-files.ts";
import { paidAudioFolder } from "./media/paid-audio.ts";

const STARTED =
  "Workspace cleanup started. Its files may be incomplete. Refresh Storage and retry cleanup, or continue the thread to prepare a fresh source copy.";
export const CLEANUP_MESSAGE =
  "Workspace files were reclaimed. Continue this thread to create a fresh copy from its source folder. Previous workspace-only edits and commits are no longer available.";

/**
 * Deletes a thread's copy of the project with what is recorded of it. The thread stays, and gets a new copy when it goes
 * on. The caller has made sure that nothing uses the copy. When it is cut off, the next call finishes it.
 */
export async function reclaimWorkspace(database: Database, workspaceId: string): Promise<void> {
  const { sqlite } = database;
  const { recovery, workspace } = await paths(database, workspaceId);
  database.transaction(() => {
    sqlite
      .prepare("UPDATE workspaces SET status = 'error', checkpoint_json = NULL, error = ? WHERE id = ?")
      .run(STARTED, workspaceId);
    sqlite.prepare("UPDATE sandboxes SET phase = 'removed' WHERE workspace_id = ?").run(workspaceId);
    // Commits that are merged nowhere stay the thread's, and its next copy goes on from them.
    sqlite
      .prepare(
        `UPDATE thread_branches SET committed_json = '{}', merging_sha = NULL, merging_into = NULL,
           merging_paths_json = '[]', merging_run_id = NULL, landing_into = NULL, recommit_run_id = NULL
         WHERE thread_id = ? AND tip_sha IS NOT NULL AND merged_at IS NULL`,
      )
      .run(workspace.threadId);
    sqlite
      .prepare("DELETE FROM thread_branches WHERE thread_id = ? AND (tip_sha IS NULL OR merged_at IS NOT NULL)")
      .run(workspace.threadId);
    sqlite
      .prepare(
        `DELETE FROM thread_pushes WHERE thread_id = ? AND repo_dir NOT IN (
           SELECT repo_dir FROM thread_branches WHERE thread_id = thread_pushes.thread_id)`,
      )
      .run(workspace.threadId);
    sqlite
      .prepare(
        `UPDATE web_artifacts SET source_dir = NULL, source_thread_id = NULL
         WHERE ifnull(source_thread_id, thread_id) = ?`,
      )
      .run(workspace.threadId);
    for (const table of ["sandbox_runtime", "sandbox_ports"])
      sqlite.prepare(`DELETE FROM ${table} WHERE workspace_id = ?`).run(workspaceId);
    new UncommittedThreads(database).set(workspace.threadId, null);
  });
  for (let index = 0; index <= recovery.length; index++) {
    // What is deleted is looked at just before.
    const owned = await paths(database, workspaceId);
    const folder = [owned.own, ...owned.recovery][index]!;
    await removeFolder(folder);
    if (await lstatIfPresent(dirname(folder))) await syncDirectory(dirname(folder));
  }
  await new ArtifactFiles(database.dataDir).removeFolder(paidAudioFolder(workspace.threadId));
  sqlite
    .prepare("UPDATE workspaces SET recovery_json = '[]', error = ? WHERE id = ?")
    .run(CLEANUP_MESSAGE, workspaceId);
  await syncDirectory(database.dataDir);
}
