import type { Acceptance } from "#ipc/envelope.ts";

/** A request that the controller did not fulfil, in a sentence for the person. */
export class WorkerRequestError extends Error {
  override name = "WorkerRequestError";
  /** Whether the operation surely did not run or may have; absent for a read that took too long. */
  readonly acceptance: Acceptance | undefined;

  constructor(message: string, acceptance?: Acceptance) {
    super(message);
    this.acceptance = acceptance;
  }
}
