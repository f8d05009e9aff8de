/*
 * Turns the person's saved API keys into one list of models for the picker, or into a sentence
 * that says why there is none. A check reads which providers have a key, asks the catalog for
 * their models and the person's own server for its own, then sorts, merges and numbers them. The
 * result keeps what that check saw, so a model that is missing later can be explained from the
 * same keys and the same server answer.
 */
import { reasoningCapabilityForModel } from "#lib/reasoning/capability.ts";
import { OWN_SERVER_ENGINE_PREFIX } from "#shared/engines/own-server-model.ts";
import type { CatalogProvider } from "#shared/engines/provider-catalog.ts";
import { CATALOG_PROVIDERS, PROVIDER_LABELS } from "#shared/engines/provider-catalog.ts";
import { API_ENGINE_PREFIX } from "#shared/engines/public-engine-id.ts";
import type { ChatModel } from "../../pricing/catalog.ts";
import { noKeySaved } from "../../secrets/api-credential-store.ts";
import type { ApiKeys } from "../../secrets/api-keys.ts";
import type { ProviderCheck, ProviderModel, ProviderModule } from "../provider-module.ts";
import type { OwnServer } from "./own-server.ts";

/**
 * The first model gets this order and the others count up from it, so the numbers have no gaps.
 */
const FIRST_ORDER = 1_000;

/**
 * The Record type demands an entry for each catalog provider, so adding a provider without a name
 * here does not compile.
 */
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

/**
 * Shared with prepareApiRun, so a run that fails and a model that is gone from the list give the
 * same sentence.
 */
export const notInCatalog = (provider: CatalogProvider) =>
  `${apiProviderName(provider)} no longer lists this model in the catalog on this Mac. Pick another model.`;

type ApiProviderOptions = {
  /**
   * Listing is enough for the check, which never unlocks a key itself.
   */
  credentials: Pick<ApiKeys, "list">;
  /** The models of these providers that chats work with. */
  catalog(providers: readonly CatalogProvider[]): Promise<readonly ChatModel[]>;
  /** Asked when a key for a compatible server is saved, whose models no catalog lists. */
  ownServer?(): Promise<OwnServer>;
};

/** The models that the person's own API keys reach. */
export function createApiProvider({ credentials, catalog, ownServer }: ApiProviderOptions): ProviderModule {
  return {
    id: "api",
    async check() {
      const stored = new Set(credentials.list().map(({ provider }) => provider));
      // Sorts by provider id, not by the name shown. The filter has already made a new array, so
      // sorting in place leaves CATALOG_PROVIDERS as it was.
      const providers = CATALOG_PROVIDERS.filter((provider) => stored.has(provider)).sort(inEnglish);
      const own = stored.has("custom-openai") ? await ownServer?.() : undefined;
      const names = providers.map(apiProviderName);
      // The own server counts as a name only when it lists models. If it is the only key and lists
      // none, names stays empty and its problem becomes the message below.
      if (own && own.models.length > 0) names.push(PROVIDER_LABELS["custom-openai"]);
      if (names.length === 0)
        return unusable(
          "not-installed",
          own?.problem ?? "No API key yet. Add one in Settings to run a provider’s models with it.",
        );
      const keys = `API keys for ${names.join(", ")}`;
      // Both sources are sorted on their own, then old models move to the end. That last sort is
      // stable, so the order within each half survives: A, old B, C become A 1000, C 1001, B 1002.
      const models = [
        ...(await catalog(providers))
          .toSorted((a, b) => inEnglish(a.provider, b.provider) || inEnglish(a.label, b.label))
          .map(catalogModelOption),
        ...(own?.models ?? []).toSorted((a, b) => inEnglish(a.modelId, b.modelId)).map(ownModelOption),
      ]
        .toSorted((a, b) => Number(a.stale ?? false) - Number(b.stale ?? false))
        .map((option, index) => ({ ...option, order: FIRST_ORDER + index }));
      // Only catalog providers can lead here, since an own server without models added no name.
      if (models.length === 0)
        return unusable(
          "no-models",
          `${keys}, but the model catalog has not loaded yet. Check again once Tarn is online.`,
        );
      // Where there are none but old ones, those are what a new chat can have.
      if (models.every(({ stale }) => stale)) for (const model of models) delete model.stale;
      return {
        status: {
          provider: "api",
          state: "ready",
          message: [`${keys}.`, own?.problem].filter(Boolean).join(" "),
          recovery: [],
          models,
        },
        runtime: {},
        // Answers from the keys and the server reply of this check, not from a new look. A
        // provider outside the catalog list is taken for the own server. The missing key is tested
        // first, because without it the other reasons do not matter.
        whyGone(model) {
          const provider = CATALOG_PROVIDERS.find((known) => known === model.provider) ?? "custom-openai";
          if (!stored.has(provider)) return noKeySaved(provider);
          if (provider !== "custom-openai") return notInCatalog(provider);
          return own?.problem ?? "Your own server no longer lists this model. Pick another model.";
        },
      };
    },
  };
}

function unusable(state: "not-installed" | "no-models", message: string): ProviderCheck {
  return { status: { provider: "api", state, message, recovery: ["check"], models: [] }, runtime: {} };
}

/**
 * The order depends on the place in the merged list, so it is added only after sorting.
 */
type Option = Omit<ProviderModel, "order">;

/**
 * The stale member is left out entirely for a current model, and the sorting above reads its
 * absence as false.
 */
function catalogModelOption({ provider, modelId, label, contextWindow, metadata, isOld }: ChatModel): Option {
  return {
    value: `${API_ENGINE_PREFIX}${provider}/${modelId}`,
    provider,
    modelId,
    label,
    description: provider,
    searchText: `${provider} ${modelId} ${label}`.toLowerCase(),
    groupLabel: "API",
    reasoningCapability: reasoningCapabilityForModel({ provider, modelId, metadata }),
    availability: { state: "ready" },
    ...(isOld && { stale: true }),
    contextWindow: contextWindow ?? null,
    vision: metadata.capabilities.input.image,
  };
}

/**
 * The server gives no display name, so the id is also the label, and the reasoning capability is
 * worked out without metadata.
 */
function ownModelOption({ modelId, contextWindow, vision }: OwnServer["models"][number]): Option {
  const provider = "custom-openai";
  const description = PROVIDER_LABELS[provider];
  return {
    value: OWN_SERVER_ENGINE_PREFIX + modelId,
    provider,
    modelId,
    label: modelId,
    description,
    searchText: `${description} ${modelId}`.toLowerCase(),
    groupLabel: "API",
    reasoningCapability: reasoningCapabilityForModel({ provider, modelId }),
    availability: { state: "ready" },
    contextWindow: contextWindow ?? null,
    vision,
  };
}

/**
 * Accent sensitivity treats a and A as equal but keeps a and á apart.
 */
const english = new Intl.Collator("en", { sensitivity: "accent" });

/** Big and small letters apart only where nothing else differs. */
function inEnglish(a: string, b: string): number {
  // Where the collator sees a tie, plain string comparison decides: "GPT" comes before "gpt"
  // because G has the lower code. Zero is left for identical strings only, so the order does not
  // depend on the input order.
  return english.compare(a, b) || (a < b ? -1 : a > b ? 1 : 0);
}
