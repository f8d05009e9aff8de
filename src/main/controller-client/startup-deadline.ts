import type { ControllerStartup } from "#ipc/controller-status.ts";
import { TimeLimit } from "#shared/time-limit.ts";

/** How long a new controller may take to become ready. A migration gets time of its own, and the start after it anew. */
export class StartupDeadline {
  readonly #limits: { readyTimeoutMs: number; migrationTimeoutMs: number };
  readonly #onMissed: () => void;
  #migration: "none" | "running" | "done" = "none";
  #limit: TimeLimit;

  constructor(limits: { readyTimeoutMs: number; migrationTimeoutMs: number }, onMissed: () => void) {
    this.#limits = limits;
    this.#onMissed = onMissed;
    this.#limit = this.#arm(limits.readyTimeoutMs);
  }

  /** Each step counts once and in order: a controller cannot win time by repeating itself. */
  progress(step: ControllerStartup): void {
    if (step === "migration" && this.#migration === "none") {
      this.#migration = "running";
      this.#limit = this.#arm(this.#limits.migrationTimeoutMs);
    } else if (step === "starting" && this.#migration === "running") {
      this.#migration = "done";
      this.#limit = this.#arm(this.#limits.readyTimeoutMs);
    }
  }

  clear(): void {
    this.#limit.stop();
  }

  #arm(ms: number): TimeLimit {
    this.#limit?.stop();
    return new TimeLimit(ms, this.#onMissed).unref();
  }
}
