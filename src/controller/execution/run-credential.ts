/*
 * Writes a usage record that tells whether a run's engine works with an API key or as
 * desktop-local.
 */
import { parseApiEngineId } from "#shared/engines/engine-id.ts";
import type { Usage } from "../pricing/usage.ts";

type CredentialUse = { generation: number; engineId: string; provider: string; installationId: string };

/** Records on whose account an engine of the run works. */
export function recordRunCredential(
  usage: Pick<Usage, "record">,
  runId: string,
  { engineId, generation, installationId, provider }: CredentialUse,
): void {
  // An API engine id that names no provider is recorded as "custom-openai". Only the desktop-local
  // record states a provider cost, which is zero.
  const payload =
    provider === "api"
      ? {
          credentialKind: "api-key",
          provider: parseApiEngineId(engineId)?.provider ?? "custom-openai",
          engineId,
          installationId,
        }
      : { credentialKind: "desktop-local", provider, engineId, installationId, providerCost: 0 };
  // Generation 3 writes under "credential:3", so each generation has its own id within the run.
  usage.record(runId, {
    kind: "direct",
    writeId: `credential:${generation}`,
    payload: { kind: "credential", payload },
  });
}
