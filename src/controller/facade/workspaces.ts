import { rm } from "node:fs/promises";
import { dirname, join, relative } from "node:path";
import type { Log } from "#lib/log.ts";
import { inTime } from "#shared/waiting.ts";
import { ensureOwnedDirectory } from "../base/paths.ts";
import { sentenceOf } from "../base/sentence-of.ts";
import type { Database } from "../storage/database.ts";
import type { Projects } from "../storage/projects.ts";
import type { Thread } from "../storage/threads/thread.ts";
import type { Threads } from "../storage/threads/threads.ts";
import type { Workspaces } from "../storage/workspaces.ts";
import { retainIncompleteWorkspace } from "../storage/workspaces.ts";
import type { CopyHooks } from "../workspace/copies/checkpoint.ts";
import { createCheckpoint } from "../workspace/copies/checkpoint.ts";
import type { PrebuiltSources } from "../workspace/copies/prebuilt-sources.ts";
import type { EnvSyncOptions } from "../workspace/env-files/env-sync.ts";
import { syncEnvFiles } from "../workspace/env-files/env-sync.ts";
import { DIRECTORY_THREAD, DirectoryThreadRefused } from "../workspace/folders/directory.ts";
import type { FolderGrant } from "../workspace/folders/folder-grants.ts";
import { checkpointRepoDirs, detectFolderLayout } from "../workspace/folders/layout.ts";
import type { Skipped, Workspace } from "../workspace/records.ts";
import { SET_ASIDE } from "../workspace/set-aside.ts";
import type { Admission } from "./admission.ts";
import { isCopiedFrom } from "./copied-from.ts";
import type { Listeners } from "./listeners.ts";
import type { ProjectFolders } from "./project-folders.ts";
import type { SourceClaims } from "./source-claims.ts";

/** How long a prompt waits for other work on the folder, only to get newer local files. */
const LONGEST_WAIT_MS = 1_000;

export type PrepareHooks = {
  /** Called before a copy is made, and not for one that is there. */
  onCopy?: (() => unknown) | undefined;
};

type WorkspacesFacadeOptions = {
  admission: Admission;
  log: Log;
  database: Database;
  projects: Projects;
  threads: Threads;
  workspaces: Workspaces;
  prebuiltSources: PrebuiltSources;
  claims: SourceClaims;
  listeners: Pick<Listeners, "notifyBeforeFirstCopy">;
  copyHooks: CopyHooks | undefined;
  folders: Pick<ProjectFolders, "recordDetectedRepoDirs">;
};

/** Gives threads their own copies of their project's folder, which is only read for it. */
export class WorkspacesFacade {
  readonly #options: WorkspacesFacadeOptions;

  constructor(options: WorkspacesFacadeOptions) {
    this.#options = options;
  }

  /** Gives the thread's copy and makes it first if need be. Calling it again after any failure loses nothing. */
  prepareWorkspace(threadId: string, hooks: PrepareHooks = {}): Promise<Workspace> {
    const { admission, claims, listeners, projects, threads, workspaces } = this.#options;
    return admission.admit(async () => {
      const thread = threads.get(threadId);
      if (thread.place === "directory") throw new DirectoryThreadRefused(DIRECTORY_THREAD.copy);
      const grant = projects.grant(thread.projectId);
      if (workspaces.forThread(threadId)?.status === "prepared") {
        const current = await projects.assertGrant(thread.projectId);
        const workspace = workspaces.forThread(threadId);
        if (workspace?.status === "prepared" && isSameGrant(current, grant)) return workspace;
      }
      // Not under the claim, where a slow remote would hold up everyone else who needs the folder.
      if (workspaces.forThread(threadId)?.status !== "prepared") await listeners.notifyBeforeFirstCopy(thread);
      return claims.run([grant.hostPath], () => this.#prepareUnderClaim(thread, grant, hooks));
    });
  }

  async #prepareUnderClaim(thread: Thread, expected: FolderGrant, { onCopy }: PrepareHooks): Promise<Workspace> {
    const { admission, database, log, projects, workspaces } = this.#options;
    const grant = await projects.assertGrant(thread.projectId);
    if (!isSameGrant(grant, expected)) throw new Error("The source grant changed. Try again.");
    const workspace = workspaces.begin(thread.id, thread.projectId, grant);
    // Another call made it while this one waited.
    if (workspace.status === "prepared") return workspace;
    admission.interrupt.throwIfAborted();
    await onCopy?.();

    const { id } = workspace;
    await retainIncompleteWorkspace(database.dataDir, id, (backupId) => workspaces.recordBackup(id, backupId));
    workspaces.restart(id, grant);
    try {
      return await this.#copy(thread, workspace, grant);
    } catch (error) {
      const sentence = sentenceOf(error, "Workspace preparation failed.");
      // It holds nothing but copies, and each attempt would leave another one.
      if (!admission.interrupt.aborted) {
        const removed = rm(dirname(workspace.hostPath), { recursive: true, force: true, maxRetries: 5 });
        await removed.catch((reason) => log("Could not remove a copy that failed.", reason));
      }
      workspaces.markError(id, sentence);
      throw error;
    }
  }

  async #copy(thread: Thread, { id, hostPath, includeUntracked }: Workspace, grant: FolderGrant): Promise<Workspace> {
    const { admission, copyHooks, database, folders, prebuiltSources, projects, workspaces } = this.#options;
    await ensureOwnedDirectory(database.dataDir, relative(database.dataDir, hostPath));
    const checkpoint = await prebuiltSources.use(thread.projectId, (base) =>
      createCheckpoint(grant.hostPath, hostPath, copyHooks, {
        includeUntracked,
        baseBranch: thread.baseBranch,
        choice: thread.folderSource,
        signal: admission.interrupt,
        base,
      }),
    );
    const failure = "Copying the env files into a new thread copy failed.";
    const problems = await this.#copyEnvFiles(grant, { copyRoot: hostPath, checkpoint }, failure);
    checkpoint.skipped.push(...problems);
    checkpoint.skippedCount += problems.length;
    await projects.assertGrant(thread.projectId);
    folders.recordDetectedRepoDirs(thread.projectId, checkpointRepoDirs(checkpoint));
    return workspaces.markPrepared(id, checkpoint);
  }

  /**
   * Brings the env files and other local files of a complete copy up to date with the person's folder. Call it before
   * each run; the run goes on with those of the last time when it fails, or when the folder stays taken for a second.
   */
  refreshEnvFiles(threadId: string): Promise<void> {
    const { admission, claims, log, threads, workspaces } = this.#options;
    return admission.admit(async () => {
      const { projectId } = threads.get(threadId);
      const workspace = workspaces.forThread(threadId);
      if (workspace?.status !== "prepared" || !workspace.checkpoint) return;
      const { hostPath: copyRoot, checkpoint } = workspace;
      const failure = "Copying the env files into a thread copy before a run failed.";
      const turn = Promise.withResolvers<boolean>();
      const refreshed = claims.runGranted(projectId, async (grant) => {
        turn.resolve(true);
        // A run that began without them must not see them change.
        if (!(await hasTurn) || !(await isCopiedFrom(grant, workspace, workspaces))) return;
        await this.#copyEnvFiles(grant, { copyRoot, checkpoint }, failure);
      });
      const ended = refreshed.catch((error) => log(failure, error)).then(() => true);
      const hasTurn = inTime(Promise.race([turn.promise, ended]), LONGEST_WAIT_MS, () => false);
      if (await hasTurn) await ended;
    });
  }

  /** Gives those that could not be copied. */
  async #copyEnvFiles(
    { hostPath: source, revision: grantRevision }: FolderGrant,
    copy: Pick<EnvSyncOptions, "copyRoot" | "checkpoint">,
    failure: string,
  ): Promise<Skipped[]> {
    try {
      const [stateDir, layout] = [dirname(copy.copyRoot), await detectFolderLayout(source)];
      const { problems, setAside } = await syncEnvFiles({ source, ...copy, stateDir, layout, grantRevision });
      if (setAside.length > 0)
        this.#options.log(
          `Local files of a thread copy are kept in ${join(copy.copyRoot, SET_ASIDE)}: ${setAside.join(", ")}`,
        );
      return problems;
    } catch (error) {
      // Its message could tell what the files hold.
      this.#options.log(failure, error instanceof Error ? error.name : undefined);
      return [];
    }
  }
}

/** Whether two readings of a project's grant mean the same folder. */
function isSameGrant(one: FolderGrant, other: FolderGrant): boolean {
  return one.id === other.id && one.revision === other.revision;
}
