import { randomUUID } from "node:crypto";
import type { CommandFile, ProjectBranches } from "#ipc/projects.ts";
import type { Log } from "#lib/log.ts";
import type { Project, Projects, ProjectUsage } from "../storage/projects.ts";
import { ProjectRefused } from "../storage/projects.ts";
import type { Thread } from "../storage/threads/thread.ts";
import type { Threads } from "../storage/threads/threads.ts";
import type { ProjectTemplates } from "../templates/project-templates.ts";
import { readCommandFiles } from "../workspace/files/command-files.ts";
import type { WorkspaceFileService } from "../workspace/files/files.ts";
import { listProjectBranches } from "../workspace/folders/branches.ts";
import type { FolderState } from "../workspace/folders/folder-grants.ts";
import type { FolderInspection } from "../workspace/folders/inspect.ts";
import { inspectRepository } from "../workspace/folders/inspect.ts";
import { detectFolderLayout } from "../workspace/folders/layout.ts";
import type { FolderLayout } from "../workspace/records.ts";
import type { Admission } from "./admission.ts";
import type { Listeners } from "./listeners.ts";
import type { FolderChoices, ProjectFolders, ReviewedFolder } from "./project-folders.ts";
import type { SourceClaims } from "./source-claims.ts";

export type ProjectDetails = Project & ProjectUsage & { folder: FolderState };

type ProjectsFacadeOptions = {
  admission: Admission;
  log: Log;
  projects: Projects;
  threads: Threads;
  files: Pick<WorkspaceFileService, "prepared">;
  claims: SourceClaims;
  folders: ProjectFolders;
  templates: ProjectTemplates;
  listeners: Pick<Listeners, "notifyChanged" | "notifyRemoved">;
};

/** The operations on projects and their folders. */
export class ProjectsFacade {
  readonly #options: ProjectsFacadeOptions;

  constructor(options: ProjectsFacadeOptions) {
    this.#options = options;
  }

  /** The shown projects with their use, and whether each folder is still there. */
  projectDetails(): Promise<ProjectDetails[]> {
    return this.#admit(({ projects }) => {
      const shown = projects.list().filter(({ removedAt }) => !removedAt);
      return Promise.all(
        shown.map(async (project) => ({
          ...project,
          ...projects.usage(project.id),
          folder: await projects.folderState(project.grant),
        })),
      );
    });
  }

  grantFolder(path: string, choices: Pick<FolderChoices, "includeUntracked" | "name"> = {}): Promise<Project> {
    return this.#admit(({ folders }) => folders.grant(path, choices));
  }

  reconnectProject(projectId: string, path: string, reviewed: ReviewedFolder): Promise<Project> {
    return this.#admit(({ folders }) => folders.reconnect(projectId, path, reviewed));
  }

  inspectFolder(path: string) {
    return this.#admit(({ folders }) => folders.inspect(path));
  }

  /** What a copy of the project's folder would take, its repositories seen as one. */
  inspectProject(
    projectId: string,
  ): Promise<Pick<FolderInspection, "trackedCount" | "untracked" | "excluded" | "artifactsDir">> {
    return this.#admit(({ claims }) =>
      claims.runGranted(projectId, async ({ hostPath }) => {
        const { trackedCount, untracked, excluded, artifactsDir } = await inspectRepository(hostPath, []);
        return { trackedCount, untracked, excluded, artifactsDir };
      }),
    );
  }

  projectBranches(projectId: string): Promise<ProjectBranches> {
    return this.#admit(({ claims, projects }) =>
      claims.runGranted(projectId, ({ hostPath }) => listProjectBranches(hostPath, projects.get(projectId).name)),
    );
  }

  /** The prompts that the repositories of a project, or of a thread's copy, keep as files. */
  projectCommands(scope: { projectId: string } | { threadId: string }): Promise<CommandFile[]> {
    return this.#admit(async ({ files, projects, threads }) => {
      const { name, id, repoDirs } = projects.get(
        "projectId" in scope ? scope.projectId : threads.get(scope.threadId).projectId,
      );
      const copy = "threadId" in scope ? files.prepared(scope.threadId) : null;
      const root = copy?.hostPath ?? (await projects.assertGrant(id)).hostPath;
      const others = (repoDirs ?? []).filter((dir) => dir !== ".");
      return readCommandFiles(root, [{ dir: ".", name }, ...others.map((dir) => ({ dir, name: dir }))]);
    });
  }

  /** Gives the project's folder, and fails once it is not the one that the person granted. */
  assertProjectGrant(projectId: string): Promise<{ path: string }> {
    return this.#admit(({ claims }) => claims.runGranted(projectId, ({ hostPath }) => ({ path: hostPath })));
  }

  /** Runs the action while nothing else of Tarnwick's reads or writes the project's folder. */
  projectFolderOperation<Result>(
    projectId: string,
    action: (layout: FolderLayout) => Result | Promise<Result>,
  ): Promise<Result> {
    return this.#admit(({ claims }) =>
      claims.runGranted(projectId, async ({ hostPath }) => action(await detectFolderLayout(hostPath))),
    );
  }

  /** The project's repositories, for work that must not hold up others while it waits for a network. */
  projectLayout(projectId: string): Promise<FolderLayout> {
    return this.#admit(async ({ projects }) => detectFolderLayout((await projects.assertGrant(projectId)).hostPath));
  }

  /** Hides the project and reads its folder no more. The folder stays as it is, and so do the threads. */
  removeProject(projectId: string): Promise<{ removed: boolean; threadCount: number }> {
    return this.#admit(({ claims, listeners, projects, threads }) =>
      claims.run([projects.get(projectId).grant.hostPath], () => {
        const { removedAt } = projects.get(projectId);
        const { threadCount, liveRunCount } = projects.usage(projectId);
        if (removedAt) return { removed: false, threadCount };
        if (liveRunCount > 0) {
          const shown = threads.list(projectId).reduce((sum, thread) => sum + thread.liveRunCount, 0);
          throw new ProjectRefused(shown > 0 ? runsInProgress(shown) : BOT_IN_PROGRESS);
        }
        projects.remove(projectId);
        listeners.notifyRemoved(projectId);
        return { removed: true, threadCount };
      }),
    );
  }

  listTemplates() {
    return this.#admit(({ templates }) => templates.list());
  }

  /** Makes a folder out of a template, and a project and a first thread for it. The thread has no run yet. */
  async createProjectFromTemplate(
    templateId: string,
    parentPath: string,
  ): Promise<{ project: Project; thread: Thread }> {
    const made = await this.#admit(async ({ admission, folders, log, templates, threads }) => {
      const { root, name, repoDirs } = await templates.makeFolder(templateId, parentPath, {
        log,
        signal: admission.interrupt,
        isInAppStorage: (folder) => folders.isInAppStorage(folder),
      });
      const threadId = randomUUID();
      const project = await folders.grant(root, {
        name,
        repoDirs,
        granted: ({ id: projectId, name: title }) =>
          void threads.createStarter({ threadId, projectId, title, kind: "template" }),
      });
      return { project, thread: threads.get(threadId) };
    });
    this.#options.listeners.notifyChanged(made.thread.id);
    return made;
  }

  #admit<Result>(action: (options: ProjectsFacadeOptions) => Result | Promise<Result>): Promise<Result> {
    return this.#options.admission.admit(() => action(this.#options));
  }
}

/** Their threads are in no list. */
const BOT_IN_PROGRESS =
  "Tarn or a specialist is writing an answer about this folder. Stop them on Tarn’s page or in the forum, or wait, then remove the folder.";

function runsInProgress(count: number): string {
  return count === 1
    ? "A run is in progress in this folder’s threads. Stop it, then remove the folder."
    : `${count} runs are in progress in this folder’s threads. Stop them, then remove the folder.`;
}
