/*
 * Builds the provider modules and joins them to the stores in one registry, with the model names
 * and the provider operations around it. Settings, prices and spending are mostly handed over as
 * functions, so they are asked when needed and not copied at the start. Some parts need each
 * other, which makes the order of construction matter: the names refer to the registry before it
 * exists, and spending is tied to it only afterwards.
 */
import { join } from "node:path";
import { newHomeIn } from "#lib/agent-engines/codex/new-home.ts";
import { engineScratchDir } from "#lib/agent-engines/engine-folders.ts";
import type { Log } from "#lib/log.ts";
import type { ProviderId } from "#shared/engines/engine-id.ts";
import type { Stores } from "../facade/stores.ts";
import type { ApiKeys } from "../secrets/api-keys.ts";
import { readOwnServer } from "./api/own-server.ts";
import { createApiProvider } from "./api/provider.ts";
import { createClaudeProvider } from "./claude/provider.ts";
import { createCodexProvider } from "./codex/provider.ts";
import { apiKeyAllowed } from "./key-sources.ts";
import { createMarlowProvider } from "./marlow/provider.ts";
import { LocalModelNames } from "./model-names.ts";
import { OllamaProvider } from "./ollama/provider.ts";
import type { ProviderModule } from "./provider-module.ts";
import { ProviderOperations } from "./provider-operations.ts";
import { ProviderRegistry } from "./registry.ts";

type LocalProvidersOptions = {
  stores: Pick<Stores, "settings" | "prices" | "spend">;
  dataDir: string;
  env: NodeJS.ProcessEnv;
  apiKeys: ApiKeys;
  log: Log;
  /** Take the place of what is built here. */
  modules?: Partial<Record<ProviderId, ProviderModule>> | undefined;
  ollamaBaseUrl?: string | undefined;
  pathKnown?: Promise<void> | undefined;
};

/** Everything that this machine can run models with. */
export type LocalProviders = ReturnType<typeof localProviders>;

export function localProviders(options: LocalProvidersOptions) {
  const { stores, dataDir, env, apiKeys, log, modules = {}, ollamaBaseUrl } = options;
  const { settings, prices, spend } = stores;
  // Made only when no replacement is given. Otherwise it stays null, the registry gets the
  // replacement, and the operations below get no Ollama provider to work with.
  const ollama = modules.ollama
    ? null
    : new OllamaProvider({
        localAiFile: join(dataDir, "local-ai.json"),
        env,
        ...(ollamaBaseUrl && { baseUrl: ollamaBaseUrl }),
      });
  const names = new LocalModelNames({
    settings,
    catalog: () => prices.named(),
    openWeights: () => prices.openWeights(),
    // The registry is declared further down, so this must not be called while the names are being
    // constructed; it would throw a ReferenceError.
    claudeVersion: () => registry.version("claude"),
    log,
  });
  const registry: ProviderRegistry = new ProviderRegistry({
    settings,
    names,
    price: (option) => prices.price(option),
    whyNotPay: (engineId) => spend.whyNotStart(engineId),
    log,
    pathKnown: options.pathKnown,
    modules: {
      codex: createCodexProvider({
        env,
        // Read from the settings at each call, so a permission given or withdrawn later needs no
        // new provider.
        apiKeyAllowed: () => apiKeyAllowed(settings, "codex"),
        newHome: newHomeIn(engineScratchDir(dataDir)),
      }),
      claude: createClaudeProvider({ env, apiKeyAllowed: () => apiKeyAllowed(settings, "claude") }),
      ollama: ollama ?? modules.ollama!,
      marlow: createMarlowProvider(),
      api: createApiProvider({
        credentials: apiKeys,
        // With no providers asked for, no download is asked for either. Otherwise the first
        // download is requested in any case, but awaited only when there is no model to show yet.
        // The models are then read again, since the wait may have brought some.
        async catalog(providers) {
          if (providers.length === 0) return [];
          const download = prices.firstDownload();
          // What came with the application will do where the catalog cannot be reached.
          if (prices.apiModels(providers).length === 0) await download;
          return prices.apiModels(providers);
        },
        ownServer: () => readOwnServer({ credentials: apiKeys, env, log }),
      }),
      ...modules,
    },
  });
  // Closes a circle: the registry asks spending whether an engine may start, and spending asks the
  // registry whether a provider works on an API key. One of the two has to be set after both
  // exist.
  spend.worksOnApiKey = (provider) => registry.worksOnApiKey(provider);
  const operations = new ProviderOperations({ registry, settings, ollama });
  return { registry, names, operations };
}
