import type { BigIntStats } from "node:fs";
import { lstat, realpath } from "node:fs/promises";
import type { FolderPreflightRaw } from "#ipc/projects.ts";
import { contains, isMissing } from "../base/paths.ts";
import type { Database } from "../storage/database.ts";
import type { Project, Projects } from "../storage/projects.ts";
import { ProjectRefused } from "../storage/projects.ts";
import type { FolderGrant } from "../workspace/folders/folder-grants.ts";
import { inspectRepository } from "../workspace/folders/inspect.ts";
import { detectedRepoDirs, detectFolderLayout } from "../workspace/folders/layout.ts";
import { originHost, sourceRoot } from "../workspace/git/git.ts";
import { folderPreflight, inspectRepositories } from "./folder-preflight.ts";
import type { Listeners } from "./listeners.ts";
import type { SourceClaims } from "./source-claims.ts";

const IN_APP_STORAGE = "Choose a folder separate from Tarnwick app storage.";
const SELECTION_CHANGED = "The selected folder changed. Choose and review it again.";

export type FolderChoices = {
  /** Absent keeps the choice of a known project; a new one takes untracked files. */
  includeUntracked?: boolean | undefined;
  name?: string | undefined;
  /** The repositories that a template made the folder of. Absent, they are detected. */
  repoDirs?: readonly string[] | null | undefined;
  /** Writes what else belongs to the project, in the transaction that grants its folder. */
  granted?: ((project: Project) => void) | undefined;
};

/** What the person reviewed before they chose the folder for a project. */
export type ReviewedFolder = Pick<FolderGrant, "device" | "inode">;

type ProjectFoldersOptions = {
  database: Database;
  projects: Projects;
  claims: SourceClaims;
  listeners: Pick<Listeners, "notifyGranted" | "notifyRemoved">;
};

/** Looks at folders that the person chose and connects them with their projects. Its callers are admitted. */
export class ProjectFolders {
  readonly #options: ProjectFoldersOptions;

  constructor(options: ProjectFoldersOptions) {
    this.#options = options;
  }

  /** Whether the folder lies in the app's own data, or the other way round. */
  isInAppStorage(folder: string): boolean {
    const { dataDir } = this.#options.database;
    return contains(dataDir, folder) || contains(folder, dataDir);
  }

  /** Makes the folder a project, or finds the one that it belongs to and shows it again. */
  async grant(path: string, { includeUntracked, name, repoDirs, granted }: FolderChoices = {}): Promise<Project> {
    const { claims, database, listeners, projects } = this.#options;
    const chosen = await realpath(path);
    return claims.run([chosen], async () => {
      const { root, source } = await sourceRoot(chosen);
      if (this.isInAppStorage(root)) throw new Error(IN_APP_STORAGE);
      const remoteHost = source === "git" ? await originHost(root) : null;
      const detected = repoDirs === undefined ? detectedRepoDirs(await detectFolderLayout(root)) : null;
      const identity = await lstat(root, { bigint: true });
      const project = database.transaction(() => {
        const { id } = projects.upsert({ root, source, remoteHost }, identity, { includeUntracked });
        if (name !== undefined) projects.rename(id, name);
        const complete =
          repoDirs === undefined
            ? this.recordDetectedRepoDirs(id, detected, { announce: false })
            : projects.setRepoDirs(id, repoDirs, repoDirs?.length ? "template" : "detected");
        granted?.(complete);
        return complete;
      });
      listeners.notifyGranted(project.id, "Announcing a granted folder failed.");
      return project;
    });
  }

  /** Points a project and its threads at another folder, which must be the very one that the person reviewed. */
  async reconnect(projectId: string, path: string, reviewed: ReviewedFolder): Promise<Project> {
    const { claims, listeners, projects } = this.#options;
    const previous = projects.get(projectId).grant;
    return claims.run([previous.hostPath, await selectedPath(path)], async () => {
      const { root, source } = await sourceRoot(path);
      if (this.isInAppStorage(root)) throw new ProjectRefused(IN_APP_STORAGE);
      await reviewedIdentity(path, root, reviewed);
      const layout = await detectFolderLayout(root);
      await inspectRepositories(layout, (repo, excludedRoots) => inspectRepository(repo.path, excludedRoots));
      const remoteHost = source === "git" ? await originHost(root) : null;
      const identity = await reviewedIdentity(path, root, reviewed);

      // From here on nothing waits, so what is checked still holds when it is written.
      const { grant } = projects.get(projectId);
      if (grant.revision !== previous.revision)
        throw new ProjectRefused("The project folder changed. Review it again.");
      if (projects.usage(projectId).liveRunCount > 0)
        throw new ProjectRefused("Stop this project’s runs before reconnecting its folder.");
      const owner = projects.ownerOf(root, identity);
      const project = projects.reconnect(projectId, { root, source, remoteHost }, identity, detectedRepoDirs(layout));
      if (owner && !owner.removedAt && projects.get(owner.id).removedAt) listeners.notifyRemoved(owner.id);
      listeners.notifyGranted(projectId, "Announcing a reconnected folder failed.");
      return project;
    });
  }

  /** Keeps a project's repository folders as the folder has them now, unless a template declared them. */
  recordDetectedRepoDirs(
    projectId: string,
    dirs: readonly string[] | null,
    { announce = true }: { announce?: boolean } = {},
  ): Project {
    const { listeners, projects } = this.#options;
    const before = projects.get(projectId);
    if (projects.repoDirsSource(projectId) === "template") return before;
    const project = projects.setRepoDirs(projectId, dirs, "detected");
    if (announce && JSON.stringify(project.repoDirs) !== JSON.stringify(before.repoDirs))
      listeners.notifyGranted(projectId, "Announcing repository folders failed.");
    return project;
  }

  /** Tells what a folder holds before the person decides about it. It grants nothing and copies nothing. */
  async inspect(path: string): Promise<FolderPreflightRaw> {
    const { claims, projects } = this.#options;
    const chosen = await realpath(path);
    return claims.run([chosen], async () => {
      const identity = await lstat(chosen, { bigint: true });
      const layout = await detectFolderLayout(chosen);
      if (this.isInAppStorage(layout.root)) throw new Error(IN_APP_STORAGE);
      const preflight = await folderPreflight(layout);
      const project = projects.ownerOf(layout.root, identity);
      return {
        ...(project && {
          reopeningProject: {
            id: project.id,
            name: project.name,
            includeUntracked: project.grant.includeUntracked,
          },
        }),
        identity: { device: String(identity.dev), inode: String(identity.ino) },
        root: layout.root,
        name: layout.rootRepo.name,
        ...preflight,
        projectId: project?.id ?? null,
      };
    });
  }
}

/** Where the chosen path leads. A folder that is gone by now counts as changed. */
async function selectedPath(path: string): Promise<string> {
  try {
    return await realpath(path);
  } catch (error) {
    throw isMissing(error) ? new ProjectRefused(SELECTION_CHANGED) : error;
  }
}

/** Gives the folder's identity, and refuses another folder than the reviewed one. */
async function reviewedIdentity(path: string, root: string, { device, inode }: ReviewedFolder): Promise<BigIntStats> {
  const found = (await selectedPath(path)) === root ? await lstat(root, { bigint: true }) : null;
  if (!found?.isDirectory() || String(found.dev) !== device || String(found.ino) !== inode)
    throw new ProjectRefused(SELECTION_CHANGED);
  return found;
}
