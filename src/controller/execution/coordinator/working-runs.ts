import { inTime, unlessAborted } from "#shared/waiting.ts";

/** The person stopped the run while it was made ready. */
export class Cancelled extends Error {
  constructor() {
    super("Cancelled.");
  }
}

/** A run that is being made ready or whose engine is being read. */
export class RunControl {
  /** The thread's copy, once it is known. */
  workspaceId: string | null = null;
  cancelRequested = false;
  /** Why it was stopped, where that was not the person. */
  cancelReason: string | null = null;
  /** The application quits, and the run ends with it. */
  quit = false;
  readonly #setup = new AbortController();
  readonly #preparing = new Set<Promise<void>>();

  /** Ends the waits for set-up work. The work itself goes on to its end. */
  abortSetup(): void {
    this.#setup.abort();
  }

  /** Keeps set-up work in sight until it has settled. Its failure counts only for those who wait for it. */
  begin<Result>(work: Promise<Result>): Promise<Result> {
    const settled = work.then(
      () => {},
      () => {},
    );
    this.#preparing.add(settled);
    void settled.then(() => this.#preparing.delete(settled));
    return work;
  }

  /** Waits for set-up work, or fails with `Cancelled` as soon as the run is stopped. */
  unlessCancelled<Result>(work: Promise<Result>): Promise<Result> {
    return unlessAborted(this.begin(work), this.#setup.signal, () => {
      throw new Cancelled();
    });
  }

  /** Waits until no set-up work is left, also none that nobody waited for. */
  async settled(): Promise<void> {
    while (this.#preparing.size > 0) await Promise.all(this.#preparing);
  }
}

/** What the coordinator has in hand between its start and its close. */
export class WorkingRuns {
  readonly controls = new Map<string, RunControl>();
  /** No run starts any more. */
  closing = false;
  /** Whoever still works on a run gives up and records nothing: the next start goes on from there. */
  stopped = false;
  readonly #tasks = new Set<Promise<void>>();

  /** Keeps a background task for `settle`. It must not fail. */
  track(task: Promise<void>): void {
    this.#tasks.add(task);
    void task.finally(() => this.#tasks.delete(task));
  }

  /** Waits for all background tasks, but no longer than `ms`. */
  async settle(ms: number): Promise<void> {
    await inTime(Promise.allSettled(this.#tasks), ms, () => {});
  }
}
