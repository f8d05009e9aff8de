/*
 * Turns each finished classification call into a usage receipt and writes it to its run, at once
 * if possible. Failed receipts wait in a shared in-memory set, and one timer at a time retries
 * them all with growing delays. Because that timer does not keep the process alive, close must be
 * called to make the last attempt and log what is lost.
 */
import { randomUUID } from "node:crypto";
import type { Log } from "#lib/log.ts";
import type { Usage } from "../pricing/usage.ts";
import type { ModelCallReport } from "./endpoint.ts";
import { type ModelTarget, makerOfTarget } from "./model-target.ts";

const RETRY_BASE_MS = 500;
const RETRY_MAX_MS = 30_000;

export type ClassificationPurpose = "prompt" | "response";

type Receipt = { runId: string; write: { writeId: string; payload: Record<string, unknown> }; attempts: number };

type UsageReceiptsOptions = { usage: Pick<Usage, "record">; installationId: string; log: Log };

/** Whose account a call goes on, and what is known to be its cost. */
export function payerOfTarget({ provider, runtime }: Pick<ModelTarget, "provider" | "runtime">) {
  // A model on this machine or on a subscription costs nothing more. The price of others follows from the tokens.
  return provider === "api" || runtime.billing === "api-key"
    ? { credentialKind: "api-key" as const }
    : { credentialKind: "desktop-local" as const, providerCost: 0 };
}

/** Records what classifications used on their runs. What cannot be written now is written later, and counts once. */
export class UsageReceipts {
  readonly #options: UsageReceiptsOptions;
  readonly #pending = new Set<Receipt>();
  #timer: NodeJS.Timeout | undefined;
  #isClosed = false;

  constructor(options: UsageReceiptsOptions) {
    this.#options = options;
  }

  record(runId: string, purpose: ClassificationPurpose, target: ModelTarget, call: ModelCallReport): void {
    const { installationId } = this.#options;
    const { tokens, estimate, elapsedMs, ok, error } = call;
    // The writeId is made once, so every retry carries the same one. Unknown tokens are stored as
    // zeros, and usageUnknown tells them from a real zero.
    const receipt: Receipt = {
      runId,
      write: {
        writeId: `classifier:${purpose}:${randomUUID()}`,
        payload: {
          kind: "classification",
          purpose,
          botSlug: purpose === "prompt" ? "mode_classifier" : "response_classifier",
          modelPoolSlug: "classification",
          engineId: target.engineId,
          provider: makerOfTarget(target),
          model: target.option.modelId,
          installationId,
          status: ok ? "complete" : "failed",
          usageUnknown: tokens === null,
          ...(tokens ?? { inputTokens: 0, outputTokens: 0, cacheRead: 0, cacheCreate: 0 }),
          ...(estimate && { estimate }),
          elapsedMs,
          ...payerOfTarget(target),
          ...(error !== undefined && { error }),
        },
      },
      attempts: 0,
    };
    // Added before the first try, since #write takes a receipt out only when it succeeds.
    this.#pending.add(receipt);
    this.#write(receipt);
    this.#schedule();
  }

  /**
   * Relies on usage.record throwing synchronously; a failure keeps the receipt pending, and only
   * its first one is logged.
   */
  #write(receipt: Receipt): void {
    const { log, usage } = this.#options;
    const { runId, write } = receipt;
    receipt.attempts++;
    try {
      usage.record(runId, { kind: "direct", ...write });
      this.#pending.delete(receipt);
    } catch (error) {
      if (receipt.attempts === 1)
        log(`Could not record a classifier usage receipt for run ${runId}; it will be retried.`, error);
    }
  }

  #schedule(): void {
    if (this.#timer || this.#pending.size === 0 || this.#isClosed) return;
    // The receipt with the most attempts sets the delay for all: 500 ms after one, 1000 after two,
    // and from seven on the 30000 cap, as 500 * 64 is 32000. The guard above keeps Math.max from
    // an empty list.
    const attempts = Math.max(...[...this.#pending].map((receipt) => receipt.attempts));
    this.#timer = setTimeout(
      () => {
        // Must be cleared first, or #schedule would see a timer still set and retries would stop.
        this.#timer = undefined;
        this.#writePending();
        this.#schedule();
      },
      Math.min(RETRY_MAX_MS, RETRY_BASE_MS * 2 ** (attempts - 1)),
    ).unref();
  }

  #writePending(): void {
    for (const receipt of this.#pending) this.#write(receipt);
  }

  /** Tries once more. What still cannot be written is lost, and said so. */
  close(): void {
    // Set before the last attempt so that #schedule starts no further timer.
    this.#isClosed = true;
    clearTimeout(this.#timer);
    this.#writePending();
    for (const { runId, write } of this.#pending)
      this.#options.log(
        `Classifier usage receipt ${write.writeId} for run ${runId} was never recorded in the ledger (${JSON.stringify(write.payload)}).`,
      );
    this.#pending.clear();
  }
}
