import { readFileSync, realpathSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Environment } from "../../account-environment.ts";

/** The provider refuses a request over a mark that it does not want, and then names the mark. */
const REFUSAL = /cache_control/;

type PromptCacheOptions = {
  binary: string;
  /** Whether each token is paid for. */
  isOnKey: boolean;
  /** Where runs find out what earlier ones learned. */
  folder: string;
};

/**
 * Has the provider keep the thread's history between two runs. Our mark stands among those that Claude Code sets itself: the
 * provider takes four of them, and only for the same time. A version that sets more of them goes without ours.
 */
export class PromptCache {
  /** Fixes the time for which Claude Code has prompts kept. On an API key the longer one would cost more than it saves. */
  readonly environment: Environment;
  /** Stands at the end of what the next run begins with as well; null when this version of the program can't send it. */
  readonly mark: object | null;
  readonly #file: string;
  readonly #program: string;

  constructor({ binary, isOnKey, folder }: PromptCacheOptions) {
    this.environment = isOnKey ? { FORCE_PROMPT_CACHING_5M: "1" } : { ENABLE_PROMPT_CACHING_1H: "1" };
    this.#file = join(folder, "unmarked-program");
    // Each version has a file of its own.
    this.#program = realpathSync(binary);
    const ttl = isOnKey ? "5m" : "1h";
    this.mark = this.#isRefused() ? null : { cache_control: { type: "ephemeral", ttl } };
  }

  /** Whether a run failed over our mark. The next ones then go without it. */
  isRefusal(message: string | undefined): boolean {
    if (!this.mark || !REFUSAL.test(message ?? "")) return false;
    writeFileSync(this.#file, this.#program);
    return true;
  }

  #isRefused(): boolean {
    try {
      return readFileSync(this.#file, "utf8") === this.#program;
    } catch {
      return false; // Nobody learned of any.
    }
  }
}
