import { randomUUID } from "node:crypto";
import { rename } from "node:fs/promises";
import { join } from "node:path";
import type { SQLInputValue } from "node:sqlite";
import { z } from "zod";
import { cutText } from "#shared/cut-text.ts";
import { uuidSchema } from "#shared/ids.ts";
import { ensureOwnedDirectory, lstatIfPresent, safeEntryPath, syncDirectory } from "../base/paths.ts";
import type { FolderGrant } from "../workspace/folders/folder-grants.ts";
import type { Checkpoint, SourceGrant, Workspace } from "../workspace/records.ts";
import { checkpointSchema, sourceGrantSchema } from "../workspace/records.ts";
import type { Database } from "./database.ts";

const INTERRUPTED =
  "Workspace preparation was interrupted. Its files were retained and the source was not changed. It will be prepared again.";

const MAX_ERROR_LENGTH = 4_096;
const MOST_KEPT_CHECKPOINTS = 16;
/** Of their stored texts. That of a folder with 150,000 files has 32 million. */
const MOST_KEPT_CHARACTERS = 200_000_000;
/** How long one is kept that nobody uses. */
const KEEP_MS = 3 * 60_000;

const recoverySchema = z.array(uuidSchema);

/** The copies of their project's folder that threads work in, one for each thread at most. */
export class Workspaces {
  readonly #database: Database;
  /** The latest in use, by their stored text: that of a large repository takes a tenth of a second to parse. */
  readonly #checkpoints = new Map<string, { checkpoint: Checkpoint; forgetting: NodeJS.Timeout }>();

  constructor(database: Database) {
    this.#database = database;
  }

  get(id: string): Workspace {
    const workspace = this.#find("id = ?", id);
    if (!workspace) throw new Error("Workspace not found.");
    return workspace;
  }

  forThread(threadId: string): Workspace | null {
    return this.#find("thread_id = ?", threadId);
  }

  /** The ids of the workspaces that are complete. */
  prepared(): string[] {
    const rows = this.#database.sqlite
      .prepare("SELECT id FROM workspaces WHERE status = 'prepared' ORDER BY created_at, rowid")
      .all();
    return rows.map((row) => row["id"] as string);
  }

  /** The thread's workspace as it is, or a new one that is to be copied under the grant. */
  begin(threadId: string, projectId: string, grant: FolderGrant): Workspace {
    return this.#database.transaction(() => {
      const existing = this.forThread(threadId);
      if (existing) return existing;
      const id = randomUUID();
      this.#database.sqlite
        .prepare(
          `INSERT INTO workspaces
             (id, project_id, thread_id, status, host_path, source_grant_json, include_untracked, created_at)
           VALUES (?, ?, ?, 'preparing', ?, ?, ?, ?)`,
        )
        .run(
          id,
          projectId,
          threadId,
          join(this.#database.dataDir, "workspaces", id, "files"),
          sourceGrantJson(grant),
          Number(grant.includeUntracked),
          new Date().toISOString(),
        );
      return this.get(id);
    });
  }

  /** Marks that the copy is made anew, under the grant as it is now. */
  restart(id: string, grant: SourceGrant): void {
    this.#update(
      id,
      "status = 'preparing', error = NULL, checkpoint_json = NULL, source_grant_json = ?",
      sourceGrantJson(grant),
    );
  }

  /** Remembers that the granted folder was recognised as the one that the copy was made from. */
  recordSource(id: string, grant: SourceGrant): void {
    this.#update(id, "source_grant_json = ?", sourceGrantJson(grant));
  }

  /** Remembers the folder that an unfinished copy is about to be set aside in. */
  recordBackup(id: string, backupId: string): void {
    this.#update(id, "recovery_json = json_insert(recovery_json, '$[#]', ?)", backupId);
  }

  markPrepared(id: string, checkpoint: Checkpoint): Workspace {
    const json = JSON.stringify(checkpoint);
    this.#update(id, "status = 'prepared', error = NULL, checkpoint_json = ?", json);
    this.#keep(json, checkpoint);
    return this.get(id);
  }

  /** Changes what a complete copy counts as its start. */
  moveStart(id: string, move: (checkpoint: Checkpoint) => Checkpoint): void {
    const checkpoint = this.#find("status = 'prepared' AND id = ?", id)?.checkpoint;
    if (!checkpoint) throw new Error("The thread's copy is not ready.");
    this.markPrepared(id, move(checkpoint));
  }

  markError(id: string, message: string): void {
    this.#update(id, "status = 'error', error = ?", cutText(message, MAX_ERROR_LENGTH));
  }

  /** Marks the copies that were being made when the controller last ended. Gives their number. */
  reconcile(): number {
    const { changes } = this.#database.sqlite
      .prepare("UPDATE workspaces SET status = 'error', error = ? WHERE status = 'preparing'")
      .run(INTERRUPTED);
    return Number(changes);
  }

  #update(id: string, assignments: string, ...values: SQLInputValue[]): void {
    const { changes } = this.#database.sqlite
      .prepare(`UPDATE workspaces SET ${assignments} WHERE id = ?`)
      .run(...values, id);
    if (changes === 0) throw new Error("Workspace not found.");
  }

  #find(condition: string, value: string): Workspace | null {
    const row = this.#database.sqlite
      .prepare(
        `SELECT id, project_id AS projectId, thread_id AS threadId, status, host_path AS hostPath,
           error, recovery_json AS recovery, source_grant_json AS sourceGrant,
           include_untracked AS includeUntracked, created_at AS createdAt
         FROM workspaces WHERE ${condition}`,
      )
      .get(value);
    if (!row) return null;
    const readCheckpoint = () => this.#readCheckpoint(row["id"] as string);
    let checkpoint: Checkpoint | null | undefined;
    return {
      ...row,
      // Most readers want to know only where the copy is.
      get checkpoint() {
        checkpoint ??= readCheckpoint();
        return checkpoint;
      },
      recovery: recoverySchema.parse(JSON.parse(row["recovery"] as string)),
      sourceGrant: sourceGrantSchema.parse(JSON.parse(row["sourceGrant"] as string)),
      includeUntracked: row["includeUntracked"] === 1,
    } as Workspace;
  }

  #readCheckpoint(id: string): Checkpoint | null {
    const row = this.#database.sqlite.prepare("SELECT checkpoint_json AS json FROM workspaces WHERE id = ?").get(id);
    const json = (row?.["json"] ?? null) as string | null;
    return json === null
      ? null
      : this.#keep(json, this.#checkpoints.get(json)?.checkpoint ?? checkpointSchema.parse(JSON.parse(json)));
  }

  #keep(json: string, checkpoint: Checkpoint): Checkpoint {
    this.#forget(json);
    const forgetting = setTimeout(() => this.#forget(json), KEEP_MS).unref();
    this.#checkpoints.set(json, { checkpoint, forgetting });
    let characters = 0;
    for (const [index, text] of [...this.#checkpoints.keys()].reverse().entries()) {
      characters += text.length;
      if (index > 0 && (index >= MOST_KEPT_CHECKPOINTS || characters > MOST_KEPT_CHARACTERS)) this.#forget(text);
    }
    return checkpoint;
  }

  #forget(json: string): void {
    clearTimeout(this.#checkpoints.get(json)?.forgetting);
    this.#checkpoints.delete(json);
  }
}

function sourceGrantJson({ id, revision, device, inode }: SourceGrant): string {
  return JSON.stringify({ id, revision, device, inode });
}

/**
 * Sets an unfinished copy aside, so that a new one can take its place and nothing is deleted. `record` is told the id
 * of the folder that keeps it before anything moves.
 */
export async function retainIncompleteWorkspace(
  dataDir: string,
  workspaceId: string,
  record: (backupId: string) => void,
): Promise<void> {
  const folder = await safeEntryPath(dataDir, `workspaces/${workspaceId}`);
  const found = await lstatIfPresent(folder);
  if (!found) return;
  if (!found.isDirectory())
    throw new Error("The incomplete workspace is not an ordinary directory. Its contents were retained.");
  const recovery = await ensureOwnedDirectory(dataDir, "workspace-recovery");
  const backupId = randomUUID();
  record(backupId);
  await rename(folder, join(recovery, backupId));
  await syncDirectory(join(dataDir, "workspaces"));
  await syncDirectory(recovery);
}
