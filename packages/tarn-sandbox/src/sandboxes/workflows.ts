import { KeyedQueue } from "#shared/keyed-queue.ts";
import type { EngineContext } from "./engine-context.ts";

const UNOWNED = "workspace:";

/**
 * Lets one workflow at a time work on a sandbox, so that none looks at a container that another is replacing. A workflow
 * never waits for another one of the same sandbox: both would wait for ever.
 */
export class SandboxWorkflows {
  readonly #context: EngineContext;
  readonly #queue = new KeyedQueue();
  readonly #generations = new Map<string, number>();
  readonly #usedAt = new Map<string, number>();

  constructor(context: EngineContext) {
    this.#context = context;
  }

  run<Result>(key: string, work: () => Promise<Result>): Promise<Result> {
    this.use(key);
    return this.#queue.run(key, async () => {
      try {
        return await work();
      } finally {
        this.use(key);
      }
    });
  }

  runForWorkspace<Result>(workspaceId: string, work: () => Promise<Result>): Promise<Result> {
    const owner = this.#context.deps.sandboxes.sandboxOfWorkspace(workspaceId);
    return this.run(owner ?? UNOWNED + workspaceId, work);
  }

  has(sandboxId: string): boolean {
    return this.#queue.has(sandboxId);
  }

  /** Takes down that somebody works with the sandbox now. */
  use(key: string): void {
    if (!key.startsWith(UNOWNED)) this.#usedAt.set(key, this.#context.now());
  }

  usedAt(sandboxId: string): number | undefined {
    return this.#usedAt.get(sandboxId);
  }

  /** Counts the changes of a workspace's sandbox. A read that began before one knows by it that it is out of date. */
  generation(workspaceId: string): number {
    return this.#generations.get(workspaceId) ?? 0;
  }

  async changing<Result>(sandboxId: string, change: () => Promise<Result>): Promise<Result> {
    const workspaceId = this.#context.deps.sandboxes.workspace(sandboxId)?.id;
    const count = () => workspaceId && this.#generations.set(workspaceId, this.generation(workspaceId) + 1);
    count();
    try {
      return await change();
    } finally {
      count();
    }
  }
}
