import { redactKeyEcho } from "#lib/ai-models/redact-key.ts";
import { SpeechProviderError } from "#lib/capture/narration/speech-provider.ts";
import type { Log } from "#lib/log.ts";

/** The keys that one call has unlocked, which nobody may read in what comes of it. */
export class VideoKeys {
  readonly #keys = new Set<string>();

  add(key: string): string {
    this.#keys.add(key);
    return key;
  }

  scrub(text: string): string {
    return [...this.#keys].reduce(redactKeyEcho, text);
  }

  /** A copy without the keys, which still tells what kind of error it is. */
  error(error: unknown): Error {
    const message = this.scrub(error instanceof Error ? error.message : String(error));
    if (error instanceof SpeechProviderError) return new SpeechProviderError(error.provider, error.status, message);
    return Object.assign(new Error(message), { name: error instanceof Error ? error.name : "Error" });
  }

  log(log: Log): Log {
    return (message, detail) => {
      const told = typeof detail === "string" ? this.scrub(detail) : detail && this.error(detail);
      log(`Video: ${this.scrub(message)}`, told);
    };
  }
}
