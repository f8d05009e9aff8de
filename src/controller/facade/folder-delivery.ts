import type { WorkspaceApplyPlan } from "#ipc/workspace.ts";
import type { Projects } from "../storage/projects.ts";
import type { Threads } from "../storage/threads/threads.ts";
import type { Workspaces } from "../storage/workspaces.ts";
import type { FolderAccess } from "../workspace/copies/apply-plan.ts";
import { planApply } from "../workspace/copies/apply-plan.ts";
import { changesBeside } from "../workspace/copies/repo-checkpoint.ts";
import { firstChanges } from "../workspace/files/changes.ts";
import type { PreparedWorkspace, WorkspaceFileService } from "../workspace/files/files.ts";
import { DIRECTORY_THREAD, DirectoryThreadRefused } from "../workspace/folders/directory.ts";
import type { Workspace } from "../workspace/records.ts";
import { PLAIN_FOLDER } from "../workspace/records.ts";
import type { Admission } from "./admission.ts";
import { isCopiedFrom } from "./copied-from.ts";
import type { SourceClaims } from "./source-claims.ts";

/** Tells that an action needs a thread's copy and there is none, or none that is complete. */
export class NotMaterialized extends Error {
  override readonly name = "NotMaterialized";

  constructor() {
    super("This thread has no copy of its folder yet.");
  }
}

/** What an action that brings a thread's work to the person's folder works on. */
export type DeliveryContext = {
  workspace: PreparedWorkspace;
  /** The person's folder. */
  root: string;
  /** What it was when the copy was made. */
  source: "git" | "folder";
  /** Looks again whether the folder can be reached, for after a long step. */
  folder(): Promise<FolderAccess>;
};

type FolderDeliveryOptions = {
  admission: Admission;
  projects: Projects;
  threads: Threads;
  workspaces: Workspaces;
  files: WorkspaceFileService;
  claims: SourceClaims;
};

/** Brings a thread's copy and the person's folder together, while nothing else of Tarnwick's uses the folder. */
export class FolderDelivery {
  readonly #options: FolderDeliveryOptions;

  constructor(options: FolderDeliveryOptions) {
    this.#options = options;
  }

  /** Tells what applying the thread's copy to the folder would do. It writes nothing. */
  applyPlan(threadId: string): Promise<WorkspaceApplyPlan> {
    const { admission, claims, files, projects } = this.#options;
    return admission.admit(async () => {
      const projectId = this.#projectOfCopy(threadId, DIRECTORY_THREAD.apply);
      // The copy is read before the claim: that takes long, and the folder is not needed for it.
      const workspace = files.prepared(threadId);
      if (!workspace) return { status: "not-materialized" };
      const { checkpoint, hostPath: copyRoot } = workspace;
      const found = await files.allChanges(workspace);
      const changes = await firstChanges(copyRoot, changesBeside(checkpoint, found) ?? found);
      return claims.run([projects.grant(projectId).hostPath], () =>
        planApply({
          copyRoot,
          checkpoint,
          changes,
          folder: () => this.applyFolder(workspace),
        }),
      );
    });
  }

  /** Runs an action on the folder that the thread's copy was made from, while nothing else of Tarnwick's uses it. */
  deliveryOperation<Result>(
    threadId: string,
    action: (context: DeliveryContext) => Result | Promise<Result>,
  ): Promise<Result> {
    const { admission, claims, projects } = this.#options;
    return admission.admit(() => {
      const { projectId } = this.deliveryCopy(threadId);
      return claims.run([projects.grant(projectId).hostPath], async () => action(await this.#context(threadId)));
    });
  }

  /** Runs an action that only looks. It waits for nobody, since another one may hold the folder for minutes. */
  async deliveryRead<Result>(
    threadId: string,
    action: (context: DeliveryContext) => Result | Promise<Result>,
  ): Promise<Result> {
    return action(await this.#context(threadId));
  }

  /** The copy whose changes can be delivered. It refuses where there is none. */
  deliveryCopy(threadId: string): PreparedWorkspace {
    this.#projectOfCopy(threadId, DIRECTORY_THREAD.delivery);
    const workspace = this.#options.files.prepared(threadId);
    if (!workspace) throw new NotMaterialized();
    return workspace;
  }

  async #context(threadId: string): Promise<DeliveryContext> {
    const workspace = this.deliveryCopy(threadId);
    const folder = () => this.applyFolder(workspace);
    const access = await folder();
    if (access.state !== "available") throw new Error(access.message);
    const source = workspace.checkpoint.head === PLAIN_FOLDER ? "folder" : "git";
    return { workspace, root: access.root, source, folder };
  }

  /** Whether the folder that a copy was made from can be reached. Its callers hold the claim. */
  async applyFolder(workspace: Workspace): Promise<FolderAccess> {
    const { projects, workspaces } = this.#options;
    const { projectId } = workspace;
    const { grant, removedAt } = projects.get(projectId);
    if (removedAt)
      return {
        state: "missing",
        message: "This folder was removed from Tarnwick. Open it again to compare with it.",
      };
    const found = await projects.folderState(grant);
    if (found.state === "restored") return { state: "replaced", message: found.message };
    if (found.state !== "available") return { state: found.state, message: found.message };
    const root = await projects
      .assertGrant(projectId)
      .then(async (current) => ((await isCopiedFrom(current, workspace, workspaces)) ? current.hostPath : null))
      .catch(() => null);
    return root !== null
      ? { state: "available", root }
      : { state: "replaced", message: "The folder at this path is not the one this thread was copied from." };
  }

  /** The project whose folder the thread has a copy of, or will have. */
  #projectOfCopy(threadId: string, refusal: string): string {
    const { place, projectId } = this.#options.threads.get(threadId);
    if (place === "directory") throw new DirectoryThreadRefused(refusal);
    return projectId;
  }
}
