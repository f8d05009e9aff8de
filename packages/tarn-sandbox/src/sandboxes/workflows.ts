import { AsyncLocalStorage } from "node:async_hooks";
import { KeyedQueue } from "#shared/keyed-queue.ts";
import type { EngineContext } from "./engine-context.ts";

const UNOWNED = "workspace:";

/** A workflow's turn at its sandbox. */
type Turn = {
  key: string;
  /** Lets the next workflow begin, and settles once it can; null while this one has given its turn up. */
  end: (() => Promise<void>) | null;
  /** Settles once it has its turn again. */
  next: Promise<void> | null;
  /** How many of its steps wait aside. */
  asides: number;
  /** The apps that were stopped while it waited. */
  stopped: Set<string>;
};

/**
 * Lets one workflow at a time work on a sandbox, so that none looks at a container that another is replacing. A workflow
 * never waits for another one of the same sandbox: both would wait for ever.
 */
export class SandboxWorkflows {
  readonly #context: EngineContext;
  readonly #queue = new KeyedQueue();
  readonly #turn = new AsyncLocalStorage<Turn>();
  readonly #asides = new Set<Turn>();
  readonly #generations = new Map<string, number>();
  readonly #usedAt = new Map<string, number>();

  constructor(context: EngineContext) {
    this.#context = context;
  }

  async run<Result>(key: string, work: () => Promise<Result>): Promise<Result> {
    this.use(key);
    const turn: Turn = { key, end: null, next: null, asides: 0, stopped: new Set() };
    await this.#take(turn);
    try {
      return await this.#turn.run(turn, work);
    } finally {
      await turn.next;
      await turn.end?.();
      this.use(key);
    }
  }

  #take(turn: Turn): Promise<void> {
    turn.next ??= new Promise((taken) => {
      const ended = this.#queue.run(turn.key, () => {
        const { promise, resolve } = Promise.withResolvers<void>();
        turn.end = () => {
          resolve();
          return ended;
        };
        turn.next = null;
        taken();
        return promise;
      });
    });
    return turn.next;
  }

  /**
   * Lets other workflows have their turn while this one waits for something that may take minutes, as for a database that
   * does not come up. Whoever calls it has to expect that the sandbox is another one afterwards.
   */
  async aside<Result>(wait: () => Promise<Result>): Promise<Result> {
    const turn = this.#turn.getStore();
    if (!turn) return wait();
    turn.asides += 1;
    this.#asides.add(turn);
    await turn.next;
    void turn.end?.();
    turn.end = null;
    try {
      return await wait();
    } finally {
      turn.asides -= 1;
      if (turn.asides === 0) {
        await this.#take(turn);
        this.#asides.delete(turn);
      }
    }
  }

  /** The same for work that only sometimes takes minutes, and says so when it turns out. */
  async asideOnceLong<Result>(begin: (takesLong: () => void) => Promise<Result>): Promise<Result> {
    const { promise: long, resolve } = Promise.withResolvers<"long">();
    const work = begin(() => resolve("long"));
    const isLong = (await Promise.race([work, long])) === "long";
    return isLong ? this.aside(() => work) : work;
  }

  /** Somebody stopped these apps. That holds for the workflows that were about to start them. */
  stopped(names: readonly string[]): void {
    const own = this.#turn.getStore();
    for (const turn of this.#asides)
      if (turn !== own && turn.key === own?.key) for (const name of names) turn.stopped.add(name);
  }

  /** Whether the app was stopped since the workflow at work began. */
  wasStopped(name: string): boolean {
    return this.#turn.getStore()?.stopped.has(name) ?? false;
  }

  /** Whether a workflow of the sandbox waits aside, and goes on later. */
  isAwaited(sandboxId: string): boolean {
    return [...this.#asides].some(({ key }) => key === sandboxId);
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
