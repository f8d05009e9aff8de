import { randomUUID } from "node:crypto";
import type { Log } from "#lib/log.ts";
import type { AudioPurchase } from "#lib/video-kit/music.ts";
import type { Usage } from "../pricing/usage.ts";

type Options = { usage: Pick<Usage, "record">; installationId: string; runId: string; log: Log };

/** Books on its run what one call of a video tool buys. Nothing that was paid for is lost with its receipt. */
export class VideoReceipts {
  readonly #options: Options;
  /** The same may be bought again in a later call. */
  readonly #callId = randomUUID();
  readonly #spoken = new Map<string, number>();

  constructor(options: Options) {
    this.#options = options;
  }

  purchase(purchase: AudioPurchase): void {
    this.#book(`${purchase.narrationId}:${this.#callId}`, purchase);
  }

  /** One request for speech, of which a narration makes many. */
  speech(narrationId: string, record: object): void {
    const count = (this.#spoken.get(narrationId) ?? 0) + 1;
    this.#spoken.set(narrationId, count);
    this.#book(`${narrationId}:${this.#callId}:${count}`, record);
  }

  #book(narrationId: string, record: object): void {
    const { usage, installationId, runId, log } = this.#options;
    const payload = { kind: "narration", installationId, payload: { ...record, narrationId } };
    try {
      usage.record(runId, { kind: "direct", writeId: `narration:${narrationId}`, payload });
    } catch (error) {
      log(`Could not record video usage on run ${runId}.`, error);
    }
  }
}
