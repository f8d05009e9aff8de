import type { SandboxStarter, StarterProject } from "#ipc/threads.ts";
import type { Log } from "#lib/log.ts";
import { SandboxRefused } from "#sandbox/sandboxes/sandbox-refused.ts";
import type { BackgroundWork } from "../../base/background-work.ts";
import type { Controller } from "../../facade/controller.ts";

/** The environments that are built before anybody needs them. */
export type PrebuiltEnvironments = {
  /** Whether a thread of the project can start from one at once. */
  isReady(project: StarterProject): Promise<boolean>;
  /** Makes the thread's copy and starts its apps. */
  start(threadId: string): Promise<unknown>;
};

export type StartersOptions = {
  controller: Pick<Controller, "createSandboxStarter" | "threads">;
  /** Null where none are built; then no thread is made ahead of its first prompt. */
  environments: PrebuiltEnvironments | null;
  background: BackgroundWork;
  changed(threadId: string): void;
  log: Log;
};

/** Makes threads ahead of their first prompt, whose apps are up when the person begins to write. */
export class Starters {
  readonly #options: StartersOptions;

  constructor(options: StartersOptions) {
    this.#options = options;
  }

  async ready({ projectId, baseBranch }: StarterProject): Promise<{ ready: boolean }> {
    const { environments, log } = this.#options;
    try {
      return { ready: (await environments?.isReady({ projectId, baseBranch })) ?? false };
    } catch (error) {
      log("Could not find out whether a project's environment is ready.", error);
      return { ready: false };
    }
  }

  /** Makes the thread at once, and its environment in the background. The same request again only finds it. */
  async create(request: SandboxStarter): Promise<{ threadId: string; replay: boolean }> {
    const { background, controller } = this.#options;
    const { threadId } = request;
    if (!controller.threads.starterChoices(threadId) && !(await this.ready(request)).ready)
      throw new SandboxRefused("This project’s environment is not ready for the selected base yet.");
    const { replay } = await controller.createSandboxStarter(request);
    if (!replay) background.track(this.#start(threadId));
    return { threadId, replay };
  }

  async #start(threadId: string): Promise<void> {
    const { changed, environments } = this.#options;
    try {
      await environments?.start(threadId);
    } catch (error) {
      // A project may have no apps. The first prompt makes the thread's copy all the same.
      if (!(error instanceof SandboxRefused)) throw error;
    } finally {
      changed(threadId);
    }
  }
}
