import type { ApiKeyVariable } from "#ipc/ai-credentials.ts";
import { PROVIDER_ENV_KEYS } from "#lib/agent-engines/key-variables.ts";
import { PROVIDERS } from "#shared/engines/provider-catalog.ts";

/** Set for a controller that takes keys out of its environment. */
export const KEYS_FROM_ENVIRONMENT = "TARN_LOCAL_KEYS_FROM_ENVIRONMENT";

/** Which providers' keys the environment can hold, and which it does. */
export function apiKeyVariables(env: NodeJS.ProcessEnv): ApiKeyVariable[] {
  const names: Partial<Record<string, string>> = PROVIDER_ENV_KEYS;
  return PROVIDERS.flatMap((provider) => {
    const name = names[provider];
    return name ? [{ provider, name, isSet: Boolean(env[name]?.trim()) }] : [];
  });
}
