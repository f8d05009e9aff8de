import { parseRelayedRunUsage } from "#lib/agent-engines/usage-relay.ts";
import { parseApiEngineId } from "#shared/engines/engine-id.ts";
import type { Usage } from "../pricing/usage.ts";
import type { ModelCall } from "../pricing/usage-write.ts";

type Ledger = Pick<Usage, "record">;

/** Adds what an engine relayed to the ledger of its run. "invalid" says that it is no usage. */
export function recordRelayedUsage(usage: Ledger, runId: string, raw: unknown): "invalid" | "stored" | "replay" {
  const relayed = parseRelayedRunUsage(raw);
  if (!relayed) return "invalid";
  const { kind, payload, writeId } = relayed;
  // The ledger checks what it is given.
  const isNew =
    kind === "modelCall"
      ? usage.record(runId, { kind, writeId, payload: payload as ModelCall })
      : usage.record(runId, { kind: "direct", writeId, payload: { kind, payload } });
  return isNew ? "stored" : "replay";
}

type CredentialUse = { generation: number; engineId: string; provider: string; installationId: string };

/** Records on whose account an engine of the run works. */
export function recordRunCredential(
  usage: Ledger,
  runId: string,
  { engineId, generation, installationId, provider }: CredentialUse,
): void {
  const api = provider === "api" ? parseApiEngineId(engineId) : null;
  const payload = api
    ? { credentialKind: "api-key", provider: api.provider, engineId, installationId }
    : { credentialKind: "desktop-local", provider, engineId, installationId, providerCost: 0 };
  usage.record(runId, {
    kind: "direct",
    writeId: `credential:${generation}`,
    payload: { kind: "credential", payload },
  });
}
