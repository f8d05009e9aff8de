/*
 * Passes what windows ask about the AI providers on to the registry, and folds the answers into
 * one state and one sentence. A status request collects the details of all providers and sums them
 * up, with the details themselves alongside. Changing the permission for an API key writes the
 * setting first and then waits for a new look, so the caller gets its answer once the registry
 * knows the outcome. Nothing is cached here: what is known of a provider lives in the registry.
 */
import type { ProviderDetail, ProviderStatus, ProviderUsage } from "#ipc/provider.ts";
import type { ProviderId } from "#shared/engines/engine-id.ts";
import { PROVIDER_IDS } from "#shared/engines/engine-id.ts";
import type { Settings } from "../storage/settings.ts";
import { setApiKeyAllowed } from "./key-sources.ts";
import type { OllamaProvider } from "./ollama/provider.ts";
import type { ProviderRegistry } from "./registry.ts";
import type { SubscriptionProvider } from "./subscription-usage.ts";

const NAMES: Record<ProviderId, string> = {
  codex: "Codex",
  claude: "Claude",
  ollama: "Ollama",
  marlow: "Marlow",
  api: "API keys",
};

type ProviderOperationsOptions = {
  registry: ProviderRegistry;
  settings: Pick<Settings, "set">;
  ollama: Pick<OllamaProvider, "start"> | null;
};

/** What the windows ask of the providers. */
export class ProviderOperations {
  readonly #options: ProviderOperationsOptions;

  constructor(options: ProviderOperationsOptions) {
    this.#options = options;
  }

  /** All providers, as they are known or after a new look. */
  async providerStatus({ check }: { check: boolean }): Promise<ProviderStatus> {
    const providers = await this.#options.registry.all({ check });
    const details = PROVIDER_IDS.map((id) => providers[id]);
    // The version at the top is that of Codex alone, and is left out when Codex has told none.
    const { version } = providers.codex;
    return { ...summaryOf(details), ...(version && { version }), providers };
  }

  providerUsage({ provider }: { provider: SubscriptionProvider }): Promise<ProviderUsage> {
    return this.#options.registry.usage(provider);
  }

  /** Starts the application of a local model server. */
  async startProvider({ provider }: { provider: ProviderId }): Promise<null> {
    const { ollama } = this.#options;
    // Without an Ollama to start, the request is refused just as for another provider.
    if (provider !== "ollama" || !ollama) throw new Error("Tarnwick can start only Ollama.");
    await ollama.start();
    return null;
  }

  /** Records whether an agent may run on an API key, and looks at it again. */
  async allowApiKey({ provider, allowed }: { provider: SubscriptionProvider; allowed: boolean }): Promise<null> {
    const { settings, registry } = this.#options;
    // The setting must be written before the look, since a check may read it. A plain check could
    // join one that began under the old setting; checkAnew waits for that one to end and then
    // looks again.
    setApiKeyAllowed(settings, provider, allowed);
    await registry.checkAnew(provider);
    return null;
  }
}

/**
 * One ready provider outweighs all else, then one that is signed out, then all being absent. State
 * and message are chosen apart: with Codex not installed and Claude on "api-key-only", the state
 * is "signed-out" but the message is that of Codex, the first in order that is not being checked.
 */
function summaryOf(details: readonly ProviderDetail[]): Pick<ProviderStatus, "state" | "message"> {
  const ready = details.filter(({ state }) => state === "ready");
  if (ready.length > 0)
    return { state: "ready", message: `Ready: ${ready.map(({ provider }) => NAMES[provider]).join(", ")}.` };
  const message =
    details.find(({ state }) => state !== "checking")?.message ?? "Checking the AI providers on this Mac…";
  const isSignedOut = details.some(({ state }) => state === "signed-out" || state === "api-key-only");
  const isMissing = details.every(({ state }) => state === "not-installed");
  return { state: isSignedOut ? "signed-out" : isMissing ? "not-installed" : "error", message };
}
