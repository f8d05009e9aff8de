import type { LocalModelOption, ModelAvailability, ModelPrice, ProviderDetail, ProviderUsage } from "#ipc/provider.ts";
import { localModelOptionSchema, MODEL_OPTIONS_MAX } from "#ipc/provider.ts";
import type { Log } from "#lib/log.ts";
import type { ProviderId } from "#shared/engines/engine-id.ts";
import { PROVIDER_IDS, providerOfEngine } from "#shared/engines/engine-id.ts";
import { TimeLimitReached } from "#shared/time-limit.ts";
import { inTime } from "#shared/waiting.ts";
import { quietLog } from "../base/log.ts";
import type { Settings } from "../storage/settings.ts";
import { ModelCache } from "./model-cache.ts";
import type { ModelNames } from "./model-names.ts";
import { NO_MODEL_NAMES, nameModelOption } from "./model-names.ts";
import type { ProviderCheck, ProviderModel, ProviderModule, ProviderRuntime } from "./provider-module.ts";
import type { SubscriptionProvider } from "./subscription-usage.ts";
import { SubscriptionUsage, usageUnavailable } from "./subscription-usage.ts";

/** How long a provider that was ready counts as ready. */
const READY_MAX_AGE_MS = 5 * 60_000;
/** How long an agent that was ready may run on while it is looked at again: a sign-out shows in the run itself. */
const READY_REVALIDATE_MS = 30 * 60_000;
const CLOSE_TIMEOUT_MS = 3_000;
const VERSION_MAX = 100;

type CheckedProvider = ProviderCheck & { checkedAt: number };

/** Whether a run may start on a model, and what its engine then needs to know. */
export type ProviderGate =
  | { ok: true; provider: ProviderId; option: ProviderModel; runtime: ProviderRuntime }
  | { ok: false; provider: ProviderId | null; message: string };

export type ProviderRegistryOptions = {
  settings: Pick<Settings, "get" | "set">;
  modules: Readonly<Record<ProviderId, ProviderModule>>;
  names?: ModelNames;
  /** What a model costs, where that is known. */
  price?(option: LocalModelOption): ModelPrice | undefined;
  /** Why the person's budget allows no paid work on a model now; null when it does. */
  whyNotPay?(engineId: string): string | null;
  log?: Log;
  /** Settles when the programs of providers can be found. */
  pathKnown?: Promise<void> | undefined;
  now?(): number;
  usageTimeoutMs?: number;
};

/** Knows whether each provider can run models now, and which. */
export class ProviderRegistry {
  readonly #options: ProviderRegistryOptions;
  readonly #cache: ModelCache;
  readonly #usage: SubscriptionUsage;
  readonly #log: Log;
  readonly #now: () => number;
  readonly #latest = new Map<ProviderId, CheckedProvider>();
  readonly #checks = new Map<ProviderId, Promise<CheckedProvider>>();
  #closed = false;

  constructor(options: ProviderRegistryOptions) {
    this.#options = options;
    this.#log = quietLog(options.log);
    this.#now = options.now ?? Date.now;
    this.#cache = new ModelCache(options.settings, this.#log);
    this.#usage = new SubscriptionUsage({ now: this.#now, timeoutMs: options.usageTimeoutMs });
  }

  /** Looks at a provider now. Whoever asks meanwhile gets the same answer. Never fails. */
  check(id: ProviderId): Promise<CheckedProvider> {
    const running = this.#checks.get(id);
    if (running) return running;
    if (hasSubscription(id)) this.#usage.forget(id);
    const check = this.#check(id).finally(() => this.#checks.delete(id));
    this.#checks.set(id, check);
    return check;
  }

  /** Looks anew after something changed of which a look that is under way may not know yet. */
  async checkAnew(id: ProviderId): Promise<CheckedProvider> {
    await this.#checks.get(id);
    this.#latest.delete(id);
    return this.check(id);
  }

  async #check(id: ProviderId): Promise<CheckedProvider> {
    const answer = await this.#ask(id);
    const known = this.#latest.get(id);
    if (!answer && known?.status.state === "ready" && this.#now() - known.checkedAt < READY_REVALIDATE_MS) return known;
    const { status, ...more } = answer ?? failed(id, `${NAMES[id]} took too long to answer. Try again.`);
    const version = status.version?.slice(0, VERSION_MAX);
    const models = status.state === "ready" ? status.models : this.#asToldBefore(id, status.models);
    const entry = { status: { ...status, ...(version && { version }), models }, ...more, checkedAt: this.#now() };
    this.#latest.set(id, entry);
    if (entry.status.models.length > 0) this.#cache.remember(id, entry.status.models);
    return entry;
  }

  /** An agent that is not ready lists its usual models, and cannot tell what it runs for their aliases. */
  #asToldBefore(id: ProviderId, models: readonly ProviderModel[]): ProviderModel[] {
    const before = new Map(this.#cache.list(id).map(({ value, cliModel }) => [value, cliModel]));
    return models.map((model) => {
      const cliModel = model.cliModel ?? before.get(model.value);
      return cliModel ? { ...model, cliModel } : model;
    });
  }

  /** Null when it did not answer in time, which on a busy machine tells nothing. */
  async #ask(id: ProviderId): Promise<ProviderCheck | null> {
    try {
      await this.#options.pathKnown;
      return await this.#options.modules[id].check();
    } catch (error) {
      this.#log(`The ${id} check failed.`, error);
      return error instanceof TimeLimitReached ? null : failed(id, "The check failed. Try again.");
    }
  }

  /** A provider's status: as it is last known, or after a new look. */
  async status(id: ProviderId, { check = false }: { check?: boolean } = {}): Promise<ProviderDetail> {
    return check ? this.#present(await this.check(id)) : this.#known(id);
  }

  /** Every provider's status. */
  async all(options?: { check?: boolean }): Promise<Record<ProviderId, ProviderDetail>> {
    const details = await Promise.all(PROVIDER_IDS.map(async (id) => [id, await this.status(id, options)] as const));
    return Object.fromEntries(details) as Record<ProviderId, ProviderDetail>;
  }

  #known(id: ProviderId): ProviderDetail {
    const entry = this.#latest.get(id);
    if (entry) return this.#present(entry);
    if (!this.#closed) void this.check(id);
    const loading = { stale: true, availability: { state: "loading" } } as const;
    return {
      provider: id,
      state: "checking",
      message: "Checking…",
      checkedAt: null,
      recovery: [],
      models: this.#shown(this.#cache.list(id).map((model) => ({ ...model, ...loading }))),
    };
  }

  /** Adds the models that the provider had before, each with the reason why it cannot be used now. */
  #present(entry: CheckedProvider): ProviderDetail {
    const { status, checkedAt } = entry;
    const unusable = (model: ProviderModel) => ({ ...model, availability: whyNotUsable(entry, model) });
    const isReady = status.state === "ready";
    const listed = status.models.map((model) =>
      isReady || model.availability.state !== "ready" ? model : unusable(model),
    );
    const values = new Set(listed.map(({ value }) => value));
    const gone = this.#cache.list(status.provider).filter(({ value }) => !values.has(value));
    const models = [...listed, ...gone.map((model) => ({ ...unusable(model), stale: true }))];
    return { ...status, checkedAt, models: this.#shown(models).slice(0, MODEL_OPTIONS_MAX) };
  }

  /** The models as a picker shows them. One that no window takes, such as by its long id, must not cost the others. */
  #shown(models: readonly ProviderModel[]): LocalModelOption[] {
    return models.map((model) => this.#named(model)).filter((row) => localModelOptionSchema.safeParse(row).success);
  }

  /** A model with its name and its price. */
  #named(model: ProviderModel): LocalModelOption {
    const { names = NO_MODEL_NAMES, price } = this.#options;
    const { cliModel: _, ...option } = this.#orElse(
      () => nameModelOption(model, names),
      model,
      "Could not name a model; it keeps its id.",
    );
    if (!price) return option;
    const { price: _old, ...unpriced } = option;
    const cost = this.#orElse(() => price(unpriced), undefined, "Could not price a model; it shows no price.");
    return cost ? { ...unpriced, price: cost } : unpriced;
  }

  #orElse<Value>(read: () => Value, otherwise: Value, complaint: string): Value {
    try {
      return read();
    } catch (error) {
      this.#log(complaint, error);
      return otherwise;
    }
  }

  /** The version that a provider last told, or null. */
  version(id: ProviderId): string | null {
    return this.#latest.get(id)?.status.version ?? null;
  }

  /** Whether the person pays a provider's agent by the token, as it was last told. */
  worksOnApiKey(id: ProviderId): boolean {
    return this.#latest.get(id)?.runtime.billing === "api-key";
  }

  /** The model of an engine id as its provider lists it now, or null when no provider does. */
  resolve(engineId: string): LocalModelOption | null {
    const id = providerOfEngine(engineId);
    return (id && this.#known(id).models.find(({ value }) => value === engineId)) ?? null;
  }

  /** An agent on a subscription that was ready when it was last looked at, for small work that another model cannot do. */
  agentOnSubscription(): Extract<ProviderGate, { ok: true }> | null {
    for (const provider of ["claude", "codex"] as const) {
      const entry = this.#latest.get(provider);
      if (entry?.status.state !== "ready" || entry.runtime.billing === "api-key") continue;
      const [option] = entry.status.models;
      if (option) return { ok: true, provider, option, runtime: entry.runtime };
    }
    return null;
  }

  /** Whether a run may start on a model now. What is not known, or not well, is looked at first. */
  async gate(engineId: string): Promise<ProviderGate> {
    const provider = providerOfEngine(engineId);
    if (!provider) return { ok: false, provider, message: "This model is not available in Tarnwick." };
    const known = this.#latest.get(provider);
    let entry = known && this.#mayTrust(known, engineId) ? known : await this.check(provider);
    // A busy machine may not let an agent answer in time, and a prompt hangs on it.
    if (entry.status.state === "error") entry = await this.check(provider);
    const { status, runtime } = entry;
    if (status.state !== "ready") return { ok: false, provider, message: status.message };
    const option = usableModel(entry, engineId);
    if (option) {
      const unpaid = runtime.billing === "api-key" && this.#options.whyNotPay?.(engineId);
      return unpaid ? { ok: false, provider, message: unpaid } : { ok: true, provider, option, runtime };
    }
    const listed = this.resolve(engineId)?.availability;
    const message = listed?.state === "unavailable" ? listed.message : "This model is not available on this Mac.";
    return { ok: false, provider, message };
  }

  #mayTrust(entry: CheckedProvider, engineId: string): boolean {
    const { provider, state } = entry.status;
    if (state !== "ready" || !usableModel(entry, engineId)) return false;
    const age = this.#now() - entry.checkedAt;
    if (age < READY_MAX_AGE_MS) return true;
    if (!hasSubscription(provider) || age >= READY_REVALIDATE_MS) return false;
    if (!this.#closed) void this.check(provider);
    return true;
  }

  /** How much of a subscription is used. Never fails. */
  async usage(id: SubscriptionProvider): Promise<ProviderUsage> {
    const entry = this.#latest.get(id);
    const module = this.#options.modules[id];
    if (this.#closed || this.#checks.has(id) || entry?.status.state !== "ready" || !module.usage)
      return usageUnavailable(id);
    return this.#usage.read(id, async (signal) => module.usage!(entry.runtime, signal));
  }

  /** Ends all reads of usage, and waits a while for the checks that go on. */
  async close(timeoutMs: number = CLOSE_TIMEOUT_MS): Promise<void> {
    this.#closed = true;
    this.#usage.forget("codex");
    this.#usage.forget("claude");
    await inTime(Promise.all(this.#checks.values()), timeoutMs, () => {});
  }
}

const NAMES: Record<ProviderId, string> = {
  codex: "Codex",
  claude: "Claude Code",
  ollama: "Ollama",
  marlow: "Marlow",
  api: "The model provider",
};

function failed(provider: ProviderId, message: string): ProviderCheck {
  return { status: { provider, state: "error", message, recovery: ["check"], models: [] }, runtime: {} };
}

const hasSubscription = (id: ProviderId) => id === "codex" || id === "claude";

function usableModel({ status }: CheckedProvider, engineId: string): ProviderModel | undefined {
  return status.models.find(({ value, availability }) => value === engineId && availability.state === "ready");
}

/** Why a model that the provider does not offer now cannot be used. */
function whyNotUsable({ status, whyGone }: ProviderCheck, model: ProviderModel): ModelAvailability {
  const { provider, state, message, recovery } = status;
  const [action] = recovery;
  if (state !== "ready") {
    const reason = state === "not-running" ? "offline" : state === "error" ? "error" : "setup-required";
    return { state: "unavailable", reason, message, ...(action && { recovery: action }) };
  }
  const unavailable = { state: "unavailable", reason: "setup-required" } as const;
  if (provider === "ollama")
    return {
      ...unavailable,
      message: "This model is not in Ollama on this Mac anymore. Pull it again, or pick another model.",
      recovery: "pull",
    };
  if (provider === "marlow")
    return {
      ...unavailable,
      message: "Marlow is serving a different model. Serve this model again or pick another.",
      recovery: "check",
    };
  const reason = whyGone?.(model) ?? "This model is no longer offered by your account. Pick another model.";
  return { ...unavailable, message: reason };
}
