import { parseApiEngineId } from "#shared/engines/engine-id.ts";
import { ownServerModelId } from "#shared/engines/own-server-model.ts";
import { OWN_SERVER } from "../../pricing/recorded-call.ts";
import type { DeviceSpend } from "../../pricing/spend.ts";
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
      ? { credentialKind: "api-key", provider: parseApiEngineId(engineId)?.provider ?? OWN_SERVER }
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

type UsableModel = Pick<ReadyModel, "provider" | "runtime"> & { option: { value?: string } };

/** Which of the models' agents run on an API key, and the person's own server where that is paid for. */
export function agentsOnApiKeyOf(models: readonly UsableModel[], spend: Pick<DeviceSpend, "isPaid">): string[] {
  return models.flatMap(({ option: { value = "" }, provider, runtime }) => {
    if (runtime.billing === "api-key") return [provider];
    return ownServerModelId(value) !== null && spend.isPaid(value) ? [OWN_SERVER] : [];
  });
}
