import type { ProjectAppsYaml } from "#ipc/projects.ts";
import type { Log } from "#lib/log.ts";
import { sameYamlDocument } from "#sandbox/definition/same-document.ts";
import type { AppsYamlFailure, AppsYamlRead } from "#sandbox/definition/workspace-apps-yaml.ts";
import { cutText } from "#shared/cut-text.ts";
import type { EnvironmentConfigResolution, ProjectEnvironmentConfigs } from "../storage/environment-configs.ts";
import type { Projects } from "../storage/projects.ts";
import type { Settings } from "../storage/settings.ts";
import type { Workspaces } from "../storage/workspaces.ts";
import { readRepoAppsYaml } from "../workspace/folders/apps-files.ts";
import { checkpointCommits, checkpointRepoDirs } from "../workspace/folders/layout.ts";
import type { Workspace } from "../workspace/records.ts";
import type { Admission } from "./admission.ts";
import type { SourceClaims } from "./source-claims.ts";

/** One run reads its configs in several steps, and each full read starts some fifteen git processes. */
const REUSE_MS = 5_000;
const COPY_IMPORT = "environment-config.copy-import";

/** What a window takes of a summary. */
const LIMITS = { path: 1_024, message: 4_096, names: 200, name: 200, port: 65_535 };

type SharedRead = { key: string; at: number; result: Promise<EnvironmentConfigResolution> };

type EnvironmentConfigsOptions = {
  admission: Admission;
  log: Log;
  projects: Projects;
  settings: Settings;
  workspaces: Workspaces;
  claims: SourceClaims;
  environmentConfigs: ProjectEnvironmentConfigs;
};

/** Finds the apps files that hold for projects and for threads' copies of them. */
export class EnvironmentConfigs {
  readonly #options: EnvironmentConfigsOptions;
  /** The last read of each copy. */
  readonly #reads = new Map<string, SharedRead>();

  constructor(options: EnvironmentConfigsOptions) {
    this.#options = options;
  }

  async projectEnvironmentConfig(projectId: string): Promise<EnvironmentConfigResolution> {
    const root = await this.#grantedFolder(projectId);
    const { environmentConfigs: store, projects } = this.#options;
    return store.resolve({ projectId, root, repoDirs: projects.get(projectId).repoDirs });
  }

  /** What a copy runs. Reads that follow one another closely share a result while nothing changed that it rests on. */
  async workspaceEnvironmentConfig(workspaceId: string): Promise<EnvironmentConfigResolution> {
    const { environmentConfigs: store, projects, workspaces } = this.#options;
    const workspace = workspaces.get(workspaceId);
    const { projectId } = workspace;
    const { id, hostPath, revision, device, inode } = projects.grant(projectId);
    const key = JSON.stringify([
      [projectId, id, hostPath, revision, device, inode],
      this.workspaceRepoDirs(workspace),
      [...store.list(projectId)],
      [...store.overrides(workspaceId)],
    ]);
    const at = Date.now();
    const last = this.#reads.get(workspaceId);
    if (last?.key === key && at - last.at <= REUSE_MS) return last.result;

    const read: SharedRead = { key, at, result: this.#resolve(workspace) };
    this.#reads.set(workspaceId, read);
    const drop = () => {
      if (this.#reads.get(workspaceId) === read) this.#reads.delete(workspaceId);
    };
    read.result.then(({ configs }) => {
      if (configs.length === 0 || configs.some(({ baseline }) => isUnreadable(baseline))) drop();
    }, drop);
    return read.result;
  }

  /** Has a copy go by its project's apps files again, where the project has any that can be used. */
  async takeOverProjectConfig(workspaceId: string): Promise<void> {
    const { environmentConfigs: store, workspaces } = this.#options;
    const workspace = workspaces.get(workspaceId);
    // A shared read may be older than the project's file, before and after.
    const { configs } = await this.#resolve(workspace);
    for (const { baseline, dir, divergesFromProject } of configs)
      if (divergesFromProject && baseline.ok) store.discard(workspace.projectId, workspaceId, dir);
    this.#reads.delete(workspaceId);
  }

  /** A copy's repository folders: as they were when it was made, unless a template declared them. */
  workspaceRepoDirs({ projectId, checkpoint }: Pick<Workspace, "projectId" | "checkpoint">): string[] | null {
    const { projects } = this.#options;
    return checkpoint && projects.repoDirsSource(projectId) === "detected"
      ? checkpointRepoDirs(checkpoint)
      : projects.get(projectId).repoDirs;
  }

  /** Tells the person what the project's apps file declares. */
  projectAppsYaml(projectId: string): Promise<ProjectAppsYaml> {
    const { admission, claims, environmentConfigs: store, projects } = this.#options;
    return admission.admit(() =>
      claims.run([projects.get(projectId).grant.hostPath], async () => {
        // A stored one needs no folder.
        if (store.list(projectId).size === 0) await projects.assertGrant(projectId);
        return summaryOf(await this.projectEnvironmentConfig(projectId));
      }),
    );
  }

  /** Has a project go by the apps files in its folder again, where another environment was made its default. */
  async useProjectAppsYaml(projectId: string): Promise<ProjectAppsYaml> {
    const { admission, environmentConfigs: store } = this.#options;
    await admission.admit(async () => {
      const { configs } = await this.projectEnvironmentConfig(projectId);
      for (const { dir, overruled } of configs) if (overruled !== null) store.unset(projectId, dir);
    });
    return this.projectAppsYaml(projectId);
  }

  /**
   * Keeps the apps files that threads changed in their copies, where earlier versions wrote them, as those copies' own
   * configs. It runs once for a data directory and never fails.
   */
  async importCopyEnvironmentConfigs(): Promise<void> {
    const { log, settings, workspaces } = this.#options;
    if (settings.get(COPY_IMPORT) !== undefined) return;
    let imported = 0;
    for (const workspaceId of workspaces.prepared()) {
      try {
        imported += await this.#importCopy(workspaces.get(workspaceId));
      } catch (error) {
        log("Importing a thread copy's apps.yml failed.", error);
      }
    }
    settings.set(COPY_IMPORT, { at: new Date().toISOString(), imported });
  }

  async #importCopy(workspace: Workspace): Promise<number> {
    const { environmentConfigs: store, log } = this.#options;
    const { id, projectId, hostPath } = workspace;
    const { configs } = await this.#resolve(workspace);
    let imported = 0;
    for (const { dir, configScope, projectAppsYaml } of configs) {
      if (configScope === "workspace") continue;
      const own = await readRepoAppsYaml(hostPath, dir);
      if (!own.ok || sameYamlDocument(own.source, projectAppsYaml)) continue;
      try {
        store.save(projectId, id, dir, own.source);
        imported++;
      } catch (error) {
        log("A thread copy's apps.yml could not be stored as its config.", error);
      }
    }
    return imported;
  }

  async #resolve(workspace: Workspace): Promise<EnvironmentConfigResolution> {
    const { id: workspaceId, projectId } = workspace;
    const root = await this.#grantedFolder(projectId);
    const repoDirs = this.workspaceRepoDirs(workspace);
    const commits = new Map(workspace.checkpoint && checkpointCommits(workspace.checkpoint));
    return this.#options.environmentConfigs.resolve({ projectId, workspaceId, root, repoDirs, commits });
  }

  /** The project's folder, or null when it can't be read for any reason: stored configs hold without it. */
  async #grantedFolder(projectId: string): Promise<string | null> {
    try {
      return (await this.#options.projects.assertGrant(projectId)).hostPath;
    } catch {
      return null;
    }
  }
}

function isUnreadable(read: AppsYamlRead): boolean {
  return !read.ok && read.reason === "unreadable";
}

function summaryOf({ configs, read }: EnvironmentConfigResolution): ProjectAppsYaml {
  const paths = configs.flatMap(({ overruled }) => overruled ?? []).join(", ");
  const overruled = paths && { overruled: cutText(paths, LIMITS.path) };
  if (!read.ok) {
    if (read.reason === "missing") return { state: "none", message: cutText(read.message, LIMITS.message) };
    return { ...problemOf(read), ...overruled };
  }
  const [problem] = read.problems;
  if (problem) return { ...problemOf(problem), ...overruled };
  return {
    ...overruled,
    state: "found",
    path: cutText(read.path, LIMITS.path),
    apps: read.config.apps.slice(0, LIMITS.names).map(({ name, port }) => ({
      name: cutText(name, LIMITS.name),
      // An apps file may declare any number; the sandbox refuses what is no port.
      port: port !== null && port <= LIMITS.port ? port : null,
    })),
    services: read.config.services.slice(0, LIMITS.names).map(({ name }) => cutText(name, LIMITS.name)),
  };
}

function problemOf({ reason, path, message }: AppsYamlFailure) {
  return {
    state: reason === "invalid" ? ("invalid" as const) : ("unreadable" as const),
    path: path && cutText(path, LIMITS.path),
    message: cutText(message, LIMITS.message),
  };
}
