import type { ApiCredentialSummary } from "#ipc/ai-credentials.ts";
import { PROVIDER_ENV_KEYS } from "#lib/agent-engines/key-variables.ts";
import type { Provider } from "#shared/engines/provider-catalog.ts";

/** A key for one use, or the sentence that says why there is none. */
export type UnlockedKey =
  { ok: true; provider: Provider; apiKey: string; baseUrl: string | null } | { ok: false; reason: string };

/** The API keys that models can be used with. */
export type ApiKeys = {
  list(): ApiCredentialSummary[];
  unlock(provider: Provider): Promise<UnlockedKey>;
};

/** Lets the variables of an environment stand in for the keys that the person did not save. */
export function withEnvironmentKeys(stored: ApiKeys, env: Readonly<Record<string, string | undefined>>): ApiKeys {
  const named = (provider: Provider) => {
    const name = PROVIDER_ENV_KEYS[provider as keyof typeof PROVIDER_ENV_KEYS];
    const apiKey = name && env[name]?.trim();
    return apiKey ? { name, apiKey } : null;
  };
  return {
    list() {
      const saved = stored.list();
      const found = (Object.keys(PROVIDER_ENV_KEYS) as Provider[]).flatMap((provider) => {
        const variable = saved.some((entry) => entry.provider === provider) ? null : named(provider);
        return variable ? [summaryOf(provider, variable.name)] : [];
      });
      return [...saved, ...found];
    },
    async unlock(provider) {
      const variable = stored.list().some((entry) => entry.provider === provider) ? null : named(provider);
      return variable ? { ok: true, provider, apiKey: variable.apiKey, baseUrl: null } : stored.unlock(provider);
    },
  };
}

function summaryOf(provider: Provider, name: string): ApiCredentialSummary {
  return {
    id: `env:${name}`,
    engine: "api",
    provider,
    kind: "api-key",
    label: name,
    baseUrl: null,
    createdAt: "",
    updatedAt: "",
  };
}
