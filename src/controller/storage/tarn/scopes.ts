import { stat } from "node:fs/promises";
import type { TarnScope } from "#ipc/tarn.ts";
import { ensureOwnedDirectory } from "../../base/paths.ts";
import type { FolderIdentity } from "../../workspace/folders/folder-grants.ts";
import type { Connection } from "../connection.ts";
import type { Database } from "../database.ts";
import type { Projects } from "../projects.ts";
import { TarnRefused } from "./refused.ts";

const DEVICE = "device";
const PROJECT = "project:";
/** The empty folder behind the project that holds the device's conversation. */
const SOURCE_DIRNAME = "tarn-source";

/** A scope in which the person has turned Tarn on, if only once. */
export type TarnScopeRow = {
  /** Names the scope in every table. */
  scopeKey: string;
  /** Holds the conversation: the scope's own project, or the device's internal one. */
  projectId: string;
  /** Null until somebody writes there. */
  topicId: string | null;
  enabled: boolean;
};

/** Of a `scope` in which Tarn is on and whose project the person has not removed. */
export const IS_OPEN_SCOPE =
  "scope.enabled = 1 AND (SELECT removed_at FROM projects WHERE id = scope.project_id) IS NULL";

const COLUMNS = "scope_key AS scopeKey, project_id AS projectId, topic_id AS topicId, enabled";

/** Where Tarn may act: in single projects, and on the whole device. */
export class TarnScopes {
  readonly #database: Database;
  readonly #sqlite: Connection;
  readonly #projects: Projects;

  constructor({ database, projects }: { database: Database; projects: Projects }) {
    this.#database = database;
    this.#sqlite = database.sqlite;
    this.#projects = projects;
  }

  key({ projectId }: TarnScope): string {
    return projectId ? `${PROJECT}${projectId}` : DEVICE;
  }

  /** The scope as it is stored, or null when it was never turned on. It refuses a project that the person does not have. */
  scope(scope: TarnScope): TarnScopeRow | null {
    if (scope.projectId) this.assertProject(scope.projectId);
    return this.ofKey(this.key(scope));
  }

  assertProject(projectId: string): void {
    const project = this.#sqlite
      .prepare("SELECT 1 FROM projects WHERE id = ? AND removed_at IS NULL AND internal_kind IS NULL")
      .get(projectId);
    if (!project) throw new TarnRefused("Project not found on this device.");
  }

  ofKey(scopeKey: string): TarnScopeRow | null {
    return this.#find("scope_key = ?", scopeKey);
  }

  ofTopic(topicId: string): TarnScopeRow | null {
    return this.#find("topic_id = ?", topicId);
  }

  /** The scope as requests name it. */
  scopeOf({ scopeKey }: { scopeKey: string }): TarnScope {
    return scopeKey === DEVICE ? {} : { projectId: scopeKey.slice(PROJECT.length) };
  }

  /** What the scope's conversation is called. */
  topicTitle({ scopeKey, projectId }: TarnScopeRow): string {
    return `Tarn · ${scopeKey === DEVICE ? "This device" : this.#projects.get(projectId).name}`;
  }

  setTopic(scopeKey: string, topicId: string): void {
    this.#sqlite.prepare("UPDATE tarn_scopes SET topic_id = ? WHERE scope_key = ?").run(topicId, scopeKey);
  }

  setEnabled(scopeKey: string, enabled: boolean): void {
    this.#sqlite.prepare("UPDATE tarn_scopes SET enabled = ? WHERE scope_key = ?").run(Number(enabled), scopeKey);
  }

  /** Turns Tarn on in a scope. The device's conversation gets a project of its own for it. */
  async enable(scope: TarnScope): Promise<{ projectId: string }> {
    const known = this.scope(scope);
    const scopeKey = this.key(scope);
    if (known) {
      if (scopeKey === DEVICE) await this.ensureDeviceSource();
      this.setEnabled(scopeKey, true);
      return { projectId: known.projectId };
    }
    const source = scope.projectId ? null : await this.#sourceFolder();
    return this.#database.transaction(() => {
      const projectId = source ? this.#deviceProject(source) : scope.projectId!;
      this.#sqlite
        .prepare(
          `INSERT INTO tarn_scopes (scope_key, project_id) VALUES (?, ?)
           ON CONFLICT (scope_key) DO UPDATE SET enabled = 1`,
        )
        .run(scopeKey, projectId);
      return { projectId: this.ofKey(scopeKey)!.projectId };
    });
  }

  /**
   * Makes the folder behind the device's conversation anew where it is gone, and grants it to the project. Restored data
   * comes without it, and nobody could choose it again.
   */
  async ensureDeviceSource(): Promise<void> {
    const scope = this.ofKey(DEVICE);
    if (!scope) return;
    const { root, dev, ino } = await this.#sourceFolder();
    this.#sqlite
      .prepare(
        `UPDATE folder_grants
         SET host_path = :root, device = :dev, inode = :ino, revision = revision + 1, granted_at = :now
         WHERE project_id = (SELECT id FROM projects WHERE id = :projectId AND internal_kind = 'tarn')
           AND (host_path, device, inode) IS NOT (:root, :dev, :ino)`,
      )
      .run({ root, dev: String(dev), ino: String(ino), projectId: scope.projectId, now: new Date().toISOString() });
  }

  async #sourceFolder(): Promise<{ root: string } & FolderIdentity> {
    const root = await ensureOwnedDirectory(this.#database.dataDir, SOURCE_DIRNAME);
    const { dev, ino } = await stat(root, { bigint: true });
    return { root, dev, ino };
  }

  #deviceProject({ root, ...identity }: { root: string } & FolderIdentity): string {
    const { id } = this.#projects.upsert({ root, source: "folder", remoteHost: null }, identity);
    this.#sqlite.prepare("UPDATE projects SET name = 'Tarn', internal_kind = 'tarn' WHERE id = ?").run(id);
    return id;
  }

  #find(condition: string, value: string): TarnScopeRow | null {
    const row = this.#sqlite.prepare(`SELECT ${COLUMNS} FROM tarn_scopes WHERE ${condition}`).get(value);
    return row ? ({ ...row, enabled: row["enabled"] === 1 } as TarnScopeRow) : null;
  }
}
