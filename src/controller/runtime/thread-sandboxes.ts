import type {
  EnsuredContainer,
  EnsureHooks,
  WorkspaceContainers,
} from "#sandbox/adapters/docker/workspace/workspace-containers.ts";
import { WorkspaceImageMissing } from "#sandbox/adapters/docker/workspace/workspace-containers.ts";

type CopiedWorkspace = { id: string; hostPath: string };

type ThreadSandboxesOptions = {
  containers: WorkspaceContainers;
  /** Gets the image again that the person removed. */
  restoreImage(): Promise<unknown>;
};

/** What runs and terminals ask of a thread's container. */
export class ThreadSandboxes {
  readonly #options: ThreadSandboxesOptions;

  constructor(options: ThreadSandboxesOptions) {
    this.#options = options;
  }

  async ensureForRun({ id, hostPath }: CopiedWorkspace, hooks: EnsureHooks = {}): Promise<EnsuredContainer> {
    const { containers, restoreImage } = this.#options;
    try {
      return await containers.ensure({ id, hostPath }, hooks);
    } catch (error) {
      if (!(error instanceof WorkspaceImageMissing)) throw error;
      await restoreImage();
      return containers.ensure({ id, hostPath }, hooks);
    }
  }

  /** A running container stays as it is, since a run may be at work in it. */
  ensureForTerminal({ id, hostPath }: CopiedWorkspace): Promise<EnsuredContainer> {
    return this.#options.containers.ensure({ id, hostPath }, {}, { recreate: false });
  }

  /** Ends every process that a stopped run left in its container. */
  resetProcesses(workspaceId: string): Promise<boolean> {
    return this.#options.containers.resetProcesses(workspaceId);
  }
}
