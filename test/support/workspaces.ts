/*
 * Writes rows straight through SQL: one project, then a thread and a prepared workspace under it
 * for each copy, with no folder made on disk.
 */
import { randomUUID } from "node:crypto";
import type { Database } from "../../src/controller/storage/database.ts";

/** Adds copies to the database, each of a thread of its own, and gives their ids. */
export function addWorkspaces({ sqlite }: Database, count: number): string[] {
  // The id is fixed, so a second call on the same database inserts the same project again.
  sqlite.exec("INSERT INTO projects (id, name, slug, created_at) VALUES ('p', 'Project', 'project', '')");
  return Array.from({ length: count }, () => {
    const [threadId, id] = [randomUUID(), randomUUID()];
    sqlite
      .prepare("INSERT INTO threads (id, project_id, title, created_at, updated_at) VALUES (?, 'p', '', '', '')")
      .run(threadId);
    // Needs its thread's row first; only the ids and path differ between copies.
    sqlite
      .prepare(
        "INSERT INTO workspaces (id, thread_id, project_id, host_path, status, source_grant_json, created_at) VALUES (?, ?, 'p', ?, 'prepared', ?, '')",
      )
      .run(id, threadId, `/copies/${id}`, JSON.stringify({ id: "grant", revision: 1, device: "1", inode: "1" }));
    return id;
  });
}
