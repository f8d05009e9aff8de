import { hash } from "node:crypto";
import { z } from "zod";
import { parseAppsYamlForSave } from "#sandbox/definition/parse-apps-yaml.ts";
import { sameYamlDocument } from "#sandbox/definition/same-document.ts";
import type { AppsYamlRead, WorkspaceAppsYamlRead } from "#sandbox/definition/workspace-apps-yaml.ts";
import { appsYamlPath, parseAppsYamlDocument, readWorkspaceAppsYaml } from "#sandbox/definition/workspace-apps-yaml.ts";
import { readCommitAppsYaml, readFolderBaseline } from "../workspace/folders/apps-files.ts";
import { mapRepositories } from "../workspace/folders/layout.ts";
import type { Connection } from "./connection.ts";
import type { Database } from "./database.ts";
import { Settings } from "./settings.ts";

/** Null where the copy is to go by the project's file, whatever it began with. */
const setUpWithSchema = z.record(z.string(), z.string().nullable()).catch({});
const setUpWithSetting = (workspaceId: string) => `environment-set-up:${workspaceId}`;
const keptSchema = z.record(z.string(), z.string()).catch({});
const keptSetting = (workspaceId: string) => `environment-kept:${workspaceId}`;

export type EnvironmentConfigRequest = {
  projectId: string;
  /** The thread's copy that the configs are for; without one, they are the project's own. */
  workspaceId?: string;
  /** The project's folder, or null when it can't be read. */
  root: string | null;
  /** The repositories' folders, "." for the root; null for the root alone. */
  repoDirs: readonly string[] | null;
  /** Those that the copy was made from, by the repositories' folders. */
  commits?: ReadonlyMap<string | null, string>;
};

/** Which apps file a repository goes by. */
export type RepositoryEnvironmentConfig = {
  /** Null for the root. */
  dir: string | null;
  /** The project's. */
  baseline: AppsYamlRead;
  /** The file in the project's folder that says something else than what is stored, and so does not count. */
  overruled: string | null;
  /** The copy's own one, else the project's. */
  effective: AppsYamlRead;
  projectAppsYaml: string | null;
  appsYaml: string | null;
  configScope: "project" | "workspace";
  /** Whether the copy has a config of its own that says something else. */
  divergesFromProject: boolean;
  /** Nobody gave the copy that config: it began with it, and the project has another one. */
  isKept: boolean;
};

export type EnvironmentConfigResolution = {
  configs: RepositoryEnvironmentConfig[];
  /** What the repositories declare together. */
  read: WorkspaceAppsYamlRead;
  /** Changes with every text that counts, and when one can't be read any more. */
  fingerprint: string;
};

/** Keeps the apps files of projects and those that threads' copies have in their place, and finds which ones hold. */
export class ProjectEnvironmentConfigs {
  readonly #database: Database;
  readonly #sqlite: Connection;
  readonly #settings: Settings;

  constructor(database: Database) {
    this.#database = database;
    this.#sqlite = database.sqlite;
    this.#settings = new Settings(database);
  }

  /** The project's stored apps files, by repository folder, which is empty for the root. */
  list(projectId: string): Map<string, string> {
    return this.#texts("project_environment_configs WHERE project_id = ?", projectId);
  }

  /** Those that a copy has for itself. */
  overrides(workspaceId: string): Map<string, string> {
    return this.#texts("workspace_repo_environment_overrides WHERE workspace_id = ?", workspaceId);
  }

  /** Notes the apps files that a copy's sandbox was just set up with. It keeps them whatever the project has later. */
  keep(workspaceId: string, files: readonly { dir: string | null; source: string }[]): void {
    const known = this.#setUpWith(workspaceId);
    const isNew = ({ dir, source }: (typeof files)[number]) => known[environmentRepoDir(dir)] !== source;
    if (!files.some(isNew)) return;
    const now = Object.fromEntries(files.map(({ dir, source }) => [environmentRepoDir(dir), source]));
    this.#settings.set(setUpWithSetting(workspaceId), { ...known, ...now });
  }

  #setUpWith(workspaceId: string): Record<string, string | null> {
    return setUpWithSchema.parse(this.#settings.get(setUpWithSetting(workspaceId)));
  }

  #kept(workspaceId: string): Record<string, string> {
    return keptSchema.parse(this.#settings.get(keptSetting(workspaceId)));
  }

  /** A copy that was not set up yet goes by the apps file of its own commit, which may be that of another branch. */
  async #beganWith({ commits, root, workspaceId }: EnvironmentConfigRequest, dir: string | null) {
    const commit = commits?.get(dir);
    if (workspaceId === undefined || commit === undefined) return undefined;
    const key = environmentRepoDir(dir);
    if (this.#setUpWith(workspaceId)[key] !== undefined || this.overrides(workspaceId).has(key)) return undefined;
    const read = await readCommitAppsYaml(root, dir, commit);
    return read.ok ? read.source : undefined;
  }

  #texts(source: string, id: string): Map<string, string> {
    const rows = this.#sqlite.prepare(`SELECT repo_dir, apps_yml FROM ${source} ORDER BY repo_dir`).all(id);
    return new Map(rows.map((row) => [row["repo_dir"] as string, row["apps_yml"] as string]));
  }

  /** Finds the apps file of each repository, and what they declare together. A file that can't be used is a result. */
  async resolve(request: EnvironmentConfigRequest): Promise<EnvironmentConfigResolution> {
    const { projectId, workspaceId, root, repoDirs } = request;
    if (workspaceId !== undefined) this.#assertWorkspace(projectId, workspaceId);
    const baselines = this.list(projectId);

    const dirs = repoDirs?.length ? repoDirs.map((dir) => (dir === "." ? null : dir)) : [null];
    const configs = await mapRepositories(dirs, async (dir): Promise<RepositoryEnvironmentConfig> => {
      const path = appsYamlPath(dir, "tarn.apps.yml");
      const stored = baselines.get(environmentRepoDir(dir));
      const [inFolder, beganWith] = await Promise.all([
        readFolderBaseline(root, dir),
        stored === undefined ? this.#beganWith(request, dir) : undefined,
      ]);
      const overruled =
        stored !== undefined && inFolder.ok && !sameYamlDocument(stored, inFolder.source) ? inFolder.path : null;
      const baseline =
        stored === undefined
          ? inFolder
          : {
              ...parseAppsYamlDocument(path, stored),
              ...(overruled !== null && { ignored: overruledText(overruled) }),
            };
      // Only now: the copy may have taken over the project's file while that was read.
      const overrides = workspaceId === undefined ? new Map<string, string>() : this.overrides(workspaceId);
      const setUpWith = workspaceId === undefined ? {} : this.#setUpWith(workspaceId);
      const key = environmentRepoDir(dir);
      const kept = keptFile(path, setUpWith[key] === undefined ? beganWith : setUpWith[key], baseline);
      let override = overrides.get(key);
      if (override === undefined && workspaceId !== undefined && kept && isKnown(baseline)) {
        override = kept.source;
        this.#saveOverride(workspaceId, dir, override);
        this.#settings.set(keptSetting(workspaceId), { ...this.#kept(workspaceId), [key]: override });
      }
      const effective = override === undefined ? (kept ?? baseline) : parseAppsYamlDocument(path, override);
      const projectAppsYaml = baseline.source ?? null;
      return {
        dir,
        baseline,
        overruled,
        effective,
        projectAppsYaml,
        appsYaml: effective.source ?? null,
        configScope: override === undefined ? "project" : "workspace",
        divergesFromProject:
          override !== undefined && override.trim() !== "" && !sameYamlDocument(override, projectAppsYaml),
        isKept: override !== undefined && workspaceId !== undefined && this.#kept(workspaceId)[key] === override,
      };
    });

    const effective = new Map(configs.map((config) => [config.dir, config.effective]));
    return {
      configs,
      read: await readWorkspaceAppsYaml(repoDirs, (dir) => effective.get(dir)!),
      fingerprint: fingerprintOf(configs),
    };
  }

  async fingerprint(request: EnvironmentConfigRequest): Promise<string> {
    return (await this.resolve(request)).fingerprint;
  }

  /** Stores a repository's apps file for the whole project. One that can't be parsed is refused. */
  set(projectId: string, dir: string | null, text: string): void {
    parseAppsYamlForSave(text);
    this.#sqlite
      .prepare(
        `INSERT INTO project_environment_configs (project_id, repo_dir, apps_yml, updated_at) VALUES (?, ?, ?, ?)
         ON CONFLICT (project_id, repo_dir) DO UPDATE SET apps_yml = excluded.apps_yml, updated_at = excluded.updated_at`,
      )
      .run(projectId, environmentRepoDir(dir), text, new Date().toISOString());
  }

  /** Lets a project go by the apps file in a repository's folder again. */
  unset(projectId: string, dir: string | null): void {
    this.#sqlite
      .prepare("DELETE FROM project_environment_configs WHERE project_id = ? AND repo_dir = ?")
      .run(projectId, environmentRepoDir(dir));
  }

  /** Stores a repository's apps file for one copy. One that can't be parsed is refused. */
  save(projectId: string, workspaceId: string, dir: string | null, text: string): void {
    this.#assertWorkspace(projectId, workspaceId);
    parseAppsYamlForSave(text);
    this.#saveOverride(workspaceId, dir, text);
  }

  #saveOverride(workspaceId: string, dir: string | null, text: string): void {
    this.#sqlite
      .prepare(
        `INSERT INTO workspace_repo_environment_overrides (workspace_id, repo_dir, apps_yml, updated_at)
         VALUES (?, ?, ?, ?)
         ON CONFLICT (workspace_id, repo_dir) DO UPDATE SET apps_yml = excluded.apps_yml, updated_at = excluded.updated_at`,
      )
      .run(workspaceId, environmentRepoDir(dir), text, new Date().toISOString());
  }

  /** Lets a copy go by the project's apps file again; false when it does already. */
  discard(projectId: string, workspaceId: string, dir: string | null): boolean {
    this.#assertWorkspace(projectId, workspaceId);
    this.#settings.set(setUpWithSetting(workspaceId), {
      ...this.#setUpWith(workspaceId),
      [environmentRepoDir(dir)]: null,
    });
    const { changes } = this.#sqlite
      .prepare("DELETE FROM workspace_repo_environment_overrides WHERE workspace_id = ? AND repo_dir = ?")
      .run(workspaceId, environmentRepoDir(dir));
    return changes > 0;
  }

  /** Makes a copy's own apps file that of the project; false when it has none. */
  promote(projectId: string, workspaceId: string, dir: string | null): boolean {
    return this.#database.transaction(() => {
      const override = this.overrides(workspaceId).get(environmentRepoDir(dir));
      if (!this.discard(projectId, workspaceId, dir)) return false;
      this.set(projectId, dir, override!);
      return true;
    });
  }

  #assertWorkspace(projectId: string, workspaceId: string): void {
    const row = this.#sqlite
      .prepare("SELECT 1 FROM workspaces WHERE id = ? AND project_id = ?")
      .get(workspaceId, projectId);
    if (!row) throw new Error("Workspace does not belong to this project.");
  }
}

function overruledText(path: string): string {
  return `${path} does not count, because another environment was made the project's default. To go back to the file, press “Use the file” in Settings → Projects.`;
}

/** Whether it is certain what the project has. One that is out of reach, or broken, may be as before in a moment. */
function isKnown(baseline: AppsYamlRead): boolean {
  return baseline.ok || baseline.reason === "missing";
}

/** The apps file that a copy was set up with, when the project no longer has the same. */
function keptFile(path: string, text: string | null | undefined, baseline: AppsYamlRead) {
  if (text === undefined || text === null || (baseline.ok && sameYamlDocument(text, baseline.source))) return null;
  const kept = parseAppsYamlDocument(path, text);
  return kept.ok ? kept : null;
}

/** A repository's folder as it is stored. */
function environmentRepoDir(dir: string | null): string {
  return dir === null || dir === "." ? "" : dir;
}

function fingerprintOf(configs: readonly RepositoryEnvironmentConfig[]): string {
  const used = configs.map(({ dir, appsYaml, effective }) => [dir, appsYaml, effective.ok ? null : effective.reason]);
  return hash("sha256", JSON.stringify(used));
}
