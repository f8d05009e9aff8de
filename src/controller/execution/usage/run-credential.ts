import { parseApiEngineId } from "#shared/engines/engine-id.ts";
import type { Usage } from "../../pricing/usage.ts";
import type { ReadyModel } from "../coordinator/services.ts";

type CredentialUse = {
  generation: number;
  engineId: string;
  provider: string;
  installationId: string;
  /** The agents that may work in the run and that the person pays by the token. */
  agentsOnApiKey: readonly string[];
};

/** Records on whose account an engine of the run works. */
export function recordRunCredential(
  usage: Pick<Usage, "record">,
  runId: string,
  { agentsOnApiKey, engineId, generation, installationId, provider }: CredentialUse,
): void {
  const account =
    provider === "api"
      ? { credentialKind: "api-key", provider: parseApiEngineId(engineId)?.provider ?? "custom-openai" }
      : agentsOnApiKey.includes(provider)
        ? { credentialKind: "api-key", provider }
        : { credentialKind: "desktop-local", provider, providerCost: 0 };
  const payload = { ...account, engineId, installationId, ...(agentsOnApiKey.length > 0 && { agentsOnApiKey }) };
  usage.record(runId, {
    kind: "direct",
    writeId: `credential:${generation}`,
    payload: { kind: "credential", payload },
  });
}

/** Which of the models' agents run on an API key. */
export function agentsOnApiKeyOf(models: readonly Pick<ReadyModel, "provider" | "runtime">[]): string[] {
  return models.flatMap(({ provider, runtime }) => (runtime.billing === "api-key" ? [provider] : []));
}
