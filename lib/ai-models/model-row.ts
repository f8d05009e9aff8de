import { reasoningCapabilityForModel } from "#lib/reasoning/capability.ts";
import { API_ENGINE_PREFIX } from "#shared/engines/public-engine-id.ts";
import type { ReasoningCapability } from "#shared/product/model-effort.ts";

/** What the public catalog or a local server says of a model, as far as runs read it. */
export type ModelMetadata = {
  source?: string;
  capabilities?: { input?: { image?: boolean }; reasoning?: boolean };
  limit?: { context?: number | undefined; output?: number | undefined };
};

/** A model as the engine of a run on it is told. */
export type ModelRow = {
  /** The model's engine id. */
  id: string;
  engine: "api";
  provider: string;
  modelId: string;
  label: string;
  contextWindow?: number;
  metadata: ModelMetadata;
  reasoningCapability: ReasoningCapability;
  enabled: true;
  lastSeenAt: string;
  createdAt: string;
  updatedAt: string;
};

/** The row of a model that an API serves, on this machine or elsewhere. */
export function buildModelRow({
  provider,
  modelId,
  label = modelId,
  contextWindow,
  metadata,
}: {
  provider: string;
  modelId: string;
  label?: string;
  contextWindow?: number | undefined;
  metadata: ModelMetadata;
}): ModelRow {
  const now = new Date().toISOString();
  return {
    id: `${API_ENGINE_PREFIX}${provider}/${modelId}`,
    engine: "api",
    provider,
    modelId,
    label,
    ...(contextWindow && { contextWindow }),
    metadata,
    reasoningCapability: reasoningCapabilityForModel({ provider, modelId, metadata }),
    enabled: true,
    lastSeenAt: now,
    createdAt: now,
    updatedAt: now,
  };
}

/** The row of a model that a local server runs. */
export function buildLocalModelRow({
  model: modelId,
  contextWindow,
  vision,
}: {
  model: string;
  contextWindow: number;
  vision: boolean;
}): ModelRow {
  const metadata = {
    source: "local-discovery",
    capabilities: { input: { image: vision } },
    limit: { context: contextWindow },
  };
  return buildModelRow({ provider: "custom-openai", modelId, contextWindow, metadata });
}

/** A model's limits in tokens. Only whole, positive numbers count. */
export function modelTokenLimits(
  { limit = {} }: Pick<ModelMetadata, "limit">,
  contextWindow = limit.context,
): { output?: number; context?: number } {
  const counts = (tokens: number | undefined) => Number.isSafeInteger(tokens) && tokens! > 0;
  return {
    ...(counts(limit.output) && { output: limit.output! }),
    ...(counts(contextWindow) && { context: contextWindow! }),
  };
}
