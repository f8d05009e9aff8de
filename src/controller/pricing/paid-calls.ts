import type { SpendCall, UsageLedger } from "./usage-ledger.ts";

/**
 * The calls of the month for which the person pays, or may. Each start of paid work asks for them, so they are kept, and
 * only the runs that have news are read again.
 */
export class PaidCalls {
  readonly #ledger: UsageLedger;
  readonly #ofRuns = new Map<string, SpendCall[]>();
  #month = "";
  /** The last row of the ledger that was looked at. */
  #lastRow = 0;

  constructor(ledger: UsageLedger) {
    this.#ledger = ledger;
  }

  /** All since the beginning of the month, which is given as in "2026-01". */
  since(month: string): SpendCall[] {
    if (month !== this.#month) {
      this.#ofRuns.clear();
      this.#month = month;
      this.#lastRow = 0;
    }
    const { lastRow, runIds } = this.#ledger.runsSince(month, this.#lastRow);
    // The end of a run changes what its open calls count for, and writes nothing into the ledger.
    for (const [runId, calls] of this.#ofRuns) if (calls.some(({ state }) => state === "open")) runIds.add(runId);
    const isPaid = ({ payer, recordedAt }: SpendCall) =>
      payer !== "subscription" && payer !== "local" && recordedAt >= month;
    for (const [runId, calls] of this.#ledger.callsOfRuns([...runIds])) this.#ofRuns.set(runId, calls.filter(isPaid));
    this.#lastRow = lastRow;
    return [...[...this.#ofRuns.values()].flat(), ...this.#ledger.deviceCalls(month).filter(isPaid)];
  }
}
