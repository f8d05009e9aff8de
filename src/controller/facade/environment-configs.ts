import type { ProjectAppsYaml } from "#ipc/projects.ts";
import { cutText } from "#shared/cut-text.ts";
import type { Log } from "../log.ts";
import type { Projects } from "../storage/projects.ts";
import type { Settings } from "../storage/settings.ts";
import { checkpointRepoDirs } from "../workspace/layout.ts";
import type { Workspace } from "../workspace/records.ts";
import type { Workspaces } from "../workspace/workspaces.ts";
import type { Admission } from "./admission.ts";
import type {
  AppsFileFailure,
  AppsFileRead,
  EnvironmentConfigResolution,
  EnvironmentConfigStore,
} from "./environment-config-store.ts";
import { EnvironmentConfigsUnavailable } from "./environment-config-store.ts";
import type { SourceClaims } from "./source-claims.ts";

/** One run reads its configs in several steps, and each full read starts some fifteen git processes. */
const REUSE_MS = 5_000;
const COPY_IMPORT = "environment-config.copy-import";

/** What a window takes of a summary. */
const LIMITS = { path: 1_024, message: 4_096, names: 200 };

type SharedRead = { key: string; at: number; result: Promise<EnvironmentConfigResolution> };

type EnvironmentConfigsOptions = {
  admission: Admission;
  log: Log;
  projects: Projects;
  settings: Settings;
  workspaces: Workspaces;
  claims: SourceClaims;
  /** Null while nothing keeps environment configs. */
  store: EnvironmentConfigStore | null;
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
    return this.#store.resolve({ projectId, root, repoDirs: this.#options.projects.get(projectId).repoDirs });
  }

  /** What a copy runs. Reads that follow one another closely share a result while nothing changed that it rests on. */
  async workspaceEnvironmentConfig(workspaceId: string): Promise<EnvironmentConfigResolution> {
    const { projects, workspaces } = this.#options;
    const workspace = workspaces.get(workspaceId);
    const { projectId } = workspace;
    const { id, hostPath, revision, device, inode } = projects.grant(projectId);
    const key = JSON.stringify([
      [projectId, id, hostPath, revision, device, inode],
      this.workspaceRepoDirs(workspace),
      [...this.#store.list(projectId)],
      [...this.#store.overrides(workspaceId)],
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

  /** A copy's repository folders: as they were when it was made, unless a template declared them. */
  workspaceRepoDirs({ projectId, checkpoint }: Pick<Workspace, "projectId" | "checkpoint">): string[] | null {
    const { projects } = this.#options;
    return checkpoint && projects.repoDirsSource(projectId) === "detected"
      ? checkpointRepoDirs(checkpoint)
      : projects.get(projectId).repoDirs;
  }

  /** Tells the person what the project's apps file declares. */
  projectAppsYaml(projectId: string): Promise<ProjectAppsYaml> {
    const { admission, claims, projects } = this.#options;
    return admission.admit(() => {
      const store = this.#store;
      return claims.run([projects.get(projectId).grant.hostPath], async () => {
        // A stored one needs no folder.
        if (store.list(projectId).size === 0) await projects.assertGrant(projectId);
        return summaryOf((await this.projectEnvironmentConfig(projectId)).read);
      });
    });
  }

  /**
   * Keeps the apps files that threads changed in their copies, where earlier versions wrote them, as those copies' own
   * configs. It runs once for a data directory and never fails.
   */
  async importCopyEnvironmentConfigs(): Promise<void> {
    const { log, settings, store, workspaces } = this.#options;
    if (!store || settings.get(COPY_IMPORT) !== undefined) return;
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
    const { id, projectId, hostPath } = workspace;
    const { configs } = await this.#resolve(workspace);
    let imported = 0;
    for (const { dir, configScope, projectAppsYaml } of configs) {
      if (configScope === "workspace") continue;
      const own = await this.#store.readFolder(hostPath, dir);
      if (!own.ok || own.source === undefined || this.#store.isSameDocument(own.source, projectAppsYaml)) continue;
      try {
        this.#store.save(projectId, id, dir, own.source);
        imported++;
      } catch (error) {
        this.#options.log("A thread copy's apps.yml could not be stored as its config.", error);
      }
    }
    return imported;
  }

  get #store(): EnvironmentConfigStore {
    const { store } = this.#options;
    if (!store) throw new EnvironmentConfigsUnavailable();
    return store;
  }

  async #resolve(workspace: Workspace): Promise<EnvironmentConfigResolution> {
    const { id: workspaceId, projectId } = workspace;
    const root = await this.#grantedFolder(projectId);
    return this.#store.resolve({ projectId, workspaceId, root, repoDirs: this.workspaceRepoDirs(workspace) });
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

function isUnreadable(read: AppsFileRead): boolean {
  return !read.ok && read.reason === "unreadable";
}

function summaryOf(read: AppsFileRead): ProjectAppsYaml {
  if (!read.ok) {
    if (read.reason === "missing") return { state: "none", message: cutText(read.message, LIMITS.message) };
    return problemOf(read);
  }
  const problem = read.problems?.[0];
  if (problem) return problemOf(problem);
  return {
    state: "found",
    path: cutText(read.path, LIMITS.path),
    apps: read.config.apps.slice(0, LIMITS.names).map(({ name, port }) => ({ name, port })),
    services: read.config.services.slice(0, LIMITS.names).map(({ name }) => name),
  };
}

function problemOf({ reason, path, message }: AppsFileFailure): ProjectAppsYaml {
  return {
    state: reason === "invalid" ? "invalid" : "unreadable",
    path: path && cutText(path, LIMITS.path),
    message: cutText(message, LIMITS.message),
  };
}
