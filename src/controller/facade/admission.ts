import { CONTROLLER_CLOSE_MS } from "#ipc/quit-budget.ts";
import type { Log } from "#lib/log.ts";
import { inTime, unlessAborted } from "#shared/waiting.ts";

const CLOSING = "The local controller is closing.";
export const COPY_INTERRUPTED =
  "Tarnwick closed while copying the folder. The source was not changed; it will be copied again.";

/** What did not close in order, by name. */
export type CloseReport = { failures: { name: string; reason: unknown }[] };

type Closer = { name: string; close(): unknown };

type AdmissionOptions = {
  /** Runs last, when nothing can use the database any more. */
  closeDatabase(): void;
  log: Log;
};

/** Admits the controller's operations, and ends them, its services and the database in one orderly close. */
export class Admission {
  readonly #options: AdmissionOptions;
  readonly #flights = new Set<Promise<unknown>>();
  readonly #closers: Closer[] = [];
  readonly #interrupt = new AbortController();
  #closing: Promise<CloseReport> | null = null;

  constructor(options: AdmissionOptions) {
    this.#options = options;
  }

  get isClosing(): boolean {
    return this.#closing !== null;
  }

  /** Whether an admitted operation has not ended yet. */
  get isBusy(): boolean {
    return this.#flights.size > 0;
  }

  /** Aborted when the close begins: a copy of a folder stops at its next file. */
  get interrupt(): AbortSignal {
    return this.#interrupt.signal;
  }

  /** Refuses new work once the close has begun. Work that waits for nothing needs no more than this. */
  assertOpen(): void {
    if (this.isClosing) throw new Error(CLOSING);
  }

  /** Runs an operation that the close will wait for. Call it before the operation's first wait. */
  async admit<Result>(action: () => Result | Promise<Result>): Promise<Result> {
    this.assertOpen();
    const flight = Promise.resolve().then(action);
    this.#flights.add(flight);
    try {
      return await flight;
    } finally {
      this.#flights.delete(flight);
    }
  }

  /** Runs what only looks at things, and may take minutes for that. The close cuts it off. */
  async look<Result>(action: () => Promise<Result>): Promise<Result> {
    this.assertOpen();
    return unlessAborted(action(), this.interrupt, () => {
      throw new Error(CLOSING);
    });
  }

  /**
   * Adds a step to the close. Admitted operations and closers end side by side,
   * so a closer that waits for an admitted operation would hang the quit.
   */
  registerCloser(name: string, close: () => unknown): void {
    this.#closers.push({ name, close });
  }

  /** Closes once; every later call gives the same report. Never fails. */
  close(): Promise<CloseReport> {
    if (!this.#closing) {
      // The mark stands before anything learns of the close, so nothing that it wakes is admitted any more.
      this.#closing = Promise.resolve().then(() => this.#closeAll());
      this.#interrupt.abort(new Error(COPY_INTERRUPTED));
    }
    return this.#closing;
  }

  async #closeAll(): Promise<CloseReport> {
    const { log, closeDatabase } = this.#options;
    const [closed] = await Promise.all([
      Promise.allSettled(this.#closers.map((closer) => this.#closeInTime(closer))),
      this.#drain(),
    ]);
    const failures: CloseReport["failures"] = [];
    for (const [index, result] of closed.entries()) {
      if (result.status === "fulfilled") continue;
      const { name } = this.#closers[index]!;
      failures.push({ name, reason: result.reason });
      log(`Controller close: ${name} failed.`, result.reason);
    }
    try {
      closeDatabase();
    } catch (reason) {
      failures.push({ name: "database", reason });
    }
    return { failures };
  }

  #closeInTime({ name, close }: Closer): Promise<unknown> {
    const closed = (async () => close())();
    return inTime(closed, CONTROLLER_CLOSE_MS, () => {
      throw new Error(`${name} did not close within ${CONTROLLER_CLOSE_MS} ms.`);
    });
  }

  async #drain(): Promise<void> {
    for (const result of await Promise.allSettled(this.#flights)) {
      if (result.status === "rejected") {
        this.#options.log("Controller close: an admitted operation had failed.", result.reason);
      }
    }
  }
}
