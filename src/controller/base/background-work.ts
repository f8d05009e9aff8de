import type { Log } from "#lib/log.ts";

/** The jobs of the run side that nobody waits for. */
export class BackgroundWork {
  readonly #log: Log;
  readonly #jobs = new Set<Promise<void>>();

  constructor(log: Log) {
    this.#log = log;
  }

  get isBusy(): boolean {
    return this.#jobs.size > 0;
  }

  /** Keeps the job in sight until it has settled. Its failure is only logged. */
  track(work: Promise<unknown>): void {
    const job = work.then(
      () => {},
      (error) => this.#log("Background execution work failed.", error),
    );
    this.#jobs.add(job);
    void job.then(() => this.#jobs.delete(job));
  }
}
