import {
  type ResolvedReasoning,
  resolveReasoning,
  UnsupportedReasoningLevel,
} from "#lib/reasoning/resolve-reasoning.ts";
import type { ProviderId } from "#shared/engines/engine-id.ts";
import { reasoningCapabilitySchema } from "#shared/product/model-effort.ts";
import type { ProviderGate } from "../providers/registry.ts";

/** The model that answers a question beside the runs, as its provider last told of it. */
export type ModelTarget = Pick<Extract<ProviderGate, { ok: true }>, "provider" | "option" | "runtime"> & {
  engineId: string;
  reasoningLevel: ReasoningChoice;
};

export type ReasoningChoice = "low" | "auto";

/** These questions need little thought, and models on this machine think slowly. */
export function reasoningLevelFor(provider: ProviderId): ReasoningChoice {
  return provider === "ollama" || provider === "marlow" ? "auto" : "low";
}

/** Whose model it is, for records and for reasoning: behind an API key, the key's provider. */
export function makerOfTarget({ provider, option }: Pick<ModelTarget, "provider" | "option">): string {
  return provider === "api" ? option.provider : provider === "claude" ? "claude-code" : provider;
}

/** How the model is told to reason. One that does not take the level decides by itself. */
export function reasoningFor(target: ModelTarget): ResolvedReasoning {
  const { option, provider, reasoningLevel: level } = target;
  const isLocal = provider === "ollama" || provider === "marlow";
  try {
    return resolveReasoning({
      provider: isLocal ? "custom-openai" : makerOfTarget(target),
      modelId: option.modelId,
      level,
      capability: reasoningCapabilitySchema.safeParse(option.reasoningCapability).data,
    });
  } catch (error) {
    if (!(error instanceof UnsupportedReasoningLevel)) throw error;
    return { requested: "auto", effective: null, resolution: "provider-default" };
  }
}
