import type { CatalogModel } from "#lib/ai-models/catalog-rules.ts";
import { reasoningCapabilityForModel } from "#lib/reasoning/capability.ts";
import type { CatalogProvider } from "#shared/engines/provider-catalog.ts";
import { CATALOG_PROVIDERS } from "#shared/engines/provider-catalog.ts";
import { API_ENGINE_PREFIX } from "#shared/engines/public-engine-id.ts";
import type { ApiKeys } from "../api-keys.ts";
import type { ProviderCheck, ProviderModel, ProviderModule } from "../provider-module.ts";

const FIRST_ORDER = 1_000;

const NAMES: Record<CatalogProvider, string> = {
  anthropic: "Anthropic",
  openai: "OpenAI",
  google: "Google",
  "fireworks-ai": "Fireworks",
  cerebras: "Cerebras",
  groq: "Groq",
  openrouter: "OpenRouter",
  "amazon-bedrock": "Amazon Bedrock",
  "zai-coding-plan": "Z.AI Coding Plan",
  baseten: "Baseten",
  togetherai: "Together AI",
  meta: "Meta",
  vercel: "Vercel AI Gateway",
};

/** What a sentence calls a provider. */
export const apiProviderName = (provider: CatalogProvider): string => NAMES[provider];

type ApiProviderOptions = {
  credentials: Pick<ApiKeys, "list">;
  /** The models of these providers that are offered for new chats. */
  catalog(providers: readonly CatalogProvider[]): readonly CatalogModel[];
};

/** The models that the person's own API keys reach. */
export function createApiProvider({ credentials, catalog }: ApiProviderOptions): ProviderModule {
  return {
    id: "api",
    async check() {
      const stored = new Set(credentials.list().map(({ provider }) => provider));
      const providers = CATALOG_PROVIDERS.filter((provider) => stored.has(provider)).sort(inEnglish);
      if (providers.length === 0)
        return unusable("not-installed", "No API key yet. Add one in Settings to run a provider’s models with it.");
      const keys = `API keys for ${providers.map(apiProviderName).join(", ")}`;
      const models = catalog(providers)
        .toSorted((a, b) => inEnglish(a.provider, b.provider) || inEnglish(a.label, b.label))
        .map(apiModelOption);
      if (models.length === 0)
        return unusable(
          "no-models",
          `${keys}, but the model catalog has not loaded yet. Check again once Tarn is online.`,
        );
      return {
        status: { provider: "api", state: "ready", message: `${keys}.`, recovery: [], models },
        runtime: {},
      };
    },
  };
}

function unusable(state: "not-installed" | "no-models", message: string): ProviderCheck {
  return { status: { provider: "api", state, message, recovery: ["check"], models: [] }, runtime: {} };
}

function apiModelOption({ provider, modelId, label, contextWindow, metadata }: CatalogModel, index: number) {
  return {
    value: `${API_ENGINE_PREFIX}${provider}/${modelId}`,
    provider,
    modelId,
    label,
    description: provider,
    searchText: `${provider} ${modelId} ${label}`.toLowerCase(),
    groupLabel: "API",
    order: FIRST_ORDER + index,
    reasoningCapability: reasoningCapabilityForModel({ provider, modelId, metadata }),
    availability: { state: "ready" },
    contextWindow: contextWindow ?? null,
    vision: metadata.capabilities.input.image,
  } satisfies ProviderModel;
}

const english = new Intl.Collator("en", { sensitivity: "accent" });

/** Big and small letters apart only where nothing else differs. */
function inEnglish(a: string, b: string): number {
  return english.compare(a, b) || (a < b ? -1 : a > b ? 1 : 0);
}
