import type { ProviderUsage } from "#ipc/provider.ts";
import { providerUsageSchema } from "#ipc/provider.ts";
import { timeLimit } from "#shared/time-limit.ts";
import { unlessAborted } from "#shared/waiting.ts";

/** The providers whose subscriptions have limits to read. */
export type SubscriptionProvider = "codex" | "claude";

const READ_TIMEOUT_MS = 15_000;
const KEPT_MS = 60_000;

/** Reads how much of a subscription is used: one read at a time, within a limit, and again after a minute. */
export class SubscriptionUsage {
  readonly #now: () => number;
  readonly #timeoutMs: number;
  readonly #reads = new Map<SubscriptionProvider, { answer: Promise<ProviderUsage>; stop: AbortController }>();
  readonly #kept = new Map<SubscriptionProvider, { usage: ProviderUsage; expiresAt: number }>();

  constructor({ now, timeoutMs = READ_TIMEOUT_MS }: { now: () => number; timeoutMs?: number | undefined }) {
    this.#now = now;
    this.#timeoutMs = timeoutMs;
  }

  /** The usage as it was read lately, or as `ask` tells it. Never fails. */
  read(id: SubscriptionProvider, ask: (signal: AbortSignal) => Promise<ProviderUsage>): Promise<ProviderUsage> {
    const running = this.#reads.get(id);
    if (running) return running.answer;
    const kept = this.#kept.get(id);
    if (kept && kept.expiresAt > this.#now()) return Promise.resolve(kept.usage);
    const stop = new AbortController();
    const answer = this.#ask(id, ask, stop.signal).finally(() => {
      if (this.#reads.get(id)?.stop === stop) this.#reads.delete(id);
    });
    this.#reads.set(id, { answer, stop });
    return answer;
  }

  async #ask(
    id: SubscriptionProvider,
    ask: (signal: AbortSignal) => Promise<ProviderUsage>,
    stopped: AbortSignal,
  ): Promise<ProviderUsage> {
    const none = usageUnavailable(id);
    const signal = AbortSignal.any([stopped, timeLimit(this.#timeoutMs)]);
    const answer = await unlessAborted(ask(signal), signal, () => none).catch(() => none);
    const usage = providerUsageSchema.safeParse(answer).data ?? none;
    if (stopped.aborted) return none;
    this.#kept.set(id, { usage, expiresAt: this.#now() + KEPT_MS });
    return usage;
  }

  /** Drops what is known, and the read that goes on: its account may be another one by now. */
  forget(id: SubscriptionProvider): void {
    this.#kept.delete(id);
    this.#reads.get(id)?.stop.abort();
    this.#reads.delete(id);
  }
}

export function usageUnavailable(id: SubscriptionProvider): ProviderUsage {
  const name = id === "claude" ? "Claude" : "Codex";
  return {
    state: "unavailable",
    message: `${name} subscription usage is unavailable. Check the provider and try again.`,
  };
}
