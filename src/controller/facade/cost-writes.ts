import type { Log } from "#lib/log.ts";
import type { RunPricing } from "../pricing/run-costs.ts";
import type { UsageWrite } from "../pricing/usage-write.ts";
import type { Admission } from "./admission.ts";

/** Keeps the frozen costs in step with the runs and the ledger, behind the back of whoever writes there. */
export class CostWrites {
  readonly #admission: Admission;
  readonly #pricing: RunPricing;
  readonly #log: Log;

  constructor(options: { admission: Admission; pricing: RunPricing; log: Log }) {
    this.#admission = options.admission;
    this.#pricing = options.pricing;
    this.#log = options.log;
  }

  runEnded(runId: string): void {
    this.#write(
      () => this.#pricing.freeze(runId),
      `Could not freeze the cost of run ${runId}; it is frozen on its next read.`,
    );
  }

  receiptRecorded(runId: string, write: UsageWrite): void {
    this.#write(() => this.#pricing.receiptRecorded(runId, write), `Could not refresh the cost of run ${runId}.`);
  }

  #write(write: () => void, failure: string): void {
    this.#admission.admit(write).catch((error) => {
      // A controller that closes refuses the write, and that is no fault.
      if (!this.#admission.isClosing) this.#log(failure, error);
    });
  }
}
