import type { ReasoningCapability, ReasoningLevel } from "#shared/product/model-effort.ts";
import { reasoningCapabilityForModel } from "./capability.ts";
import type { ReasoningControl } from "./reasoning-levels.ts";
import { makerOf } from "./reasoning-levels.ts";

type GivenLevel = Exclude<ReasoningLevel, "auto">;
type JsonObject = { [member: string]: string | number | boolean | string[] | JsonObject };

/** How much a model is to reason, as it goes into a model call. */
export type ResolvedReasoning =
  | { requested: ReasoningLevel; effective: null; resolution: "provider-default" }
  | {
      requested: GivenLevel;
      effective: GivenLevel;
      resolution: "explicit";
      /** For the model client, or for an agent's program, by the provider's name. */
      providerOptions: Record<string, JsonObject>;
    };

export class UnsupportedReasoningLevel extends Error {
  constructor(level: ReasoningLevel, modelId: string) {
    super(`${modelId} does not take the reasoning level “${level}”.`);
  }
}

/** The levels that are no way of working of an agent's own. */
type ModelLevel = Exclude<GivenLevel, "ultracode">;

const OPENAI_EFFORTS: Record<ModelLevel, string> = {
  off: "none",
  minimal: "minimal",
  low: "low",
  medium: "medium",
  high: "high",
  maximum: "xhigh",
};
const CLAUDE_EFFORTS: Record<GivenLevel, string> = { ...OPENAI_EFFORTS, maximum: "max", ultracode: "ultracode" };
/** In tokens, for models that take no effort. */
const TOKEN_BUDGETS: Record<ModelLevel, number> = {
  off: 0,
  minimal: 1_024,
  low: 4_096,
  medium: 10_240,
  high: 16_384,
  maximum: 24_576,
};

/** Says a model how much to reason, in its provider's own words. Fails when the model does not take the level. */
export function resolveReasoning({
  provider,
  modelId,
  level,
  capability = reasoningCapabilityForModel({ provider, modelId }),
}: {
  provider: string;
  modelId: string;
  level: ReasoningLevel;
  /** What is known of the model, when the caller has it. */
  capability?: ReasoningCapability | undefined;
}): ResolvedReasoning {
  if (level === "auto") return { requested: level, effective: null, resolution: "provider-default" };
  if (capability.status !== "supported" || !capability.levels.includes(level))
    throw new UnsupportedReasoningLevel(level, modelId);
  const providerOptions =
    provider === "claude-code"
      ? { [provider]: { effort: CLAUDE_EFFORTS[level] } }
      : optionsFor({
          provider,
          modelId,
          level: level === "ultracode" ? "maximum" : level,
          control: capability.control,
        });
  return { requested: level, effective: level, resolution: "explicit", providerOptions };
}

type Choice = { provider: string; modelId: string; level: ModelLevel; control: ReasoningControl };

function optionsFor({ provider, modelId, level, control }: Choice): Record<string, JsonObject> {
  const reasoningEffort = OPENAI_EFFORTS[level];
  switch (provider) {
    case "codex":
      return { codex: { effort: reasoningEffort } };
    case "anthropic":
      return { anthropic: claudeOptions(level, control) };
    case "google":
      return { google: { thinkingConfig: geminiThinking(modelId, level) } };
    case "amazon-bedrock":
      return { amazonBedrock: { reasoningConfig: bedrockReasoning(level, control) } };
    case "openrouter":
      return { openrouter: { reasoning: { effort: reasoningEffort } } };
    case "meta":
      return {
        openai: { reasoningEffort, reasoningSummary: "auto", include: ["reasoning.encrypted_content"] },
      };
    case "vercel": {
      // The gateway hands each maker's options on to it.
      const { maker, model } = makerOf(provider, modelId);
      return optionsFor({ provider: maker, modelId: model, level, control });
    }
    default:
      return { [provider]: control === "boolean" ? { thinking: { type: "disabled" } } : { reasoningEffort } };
  }
}

function claudeOptions(level: ModelLevel, control: ReasoningControl): JsonObject {
  if (level === "off") return { thinking: { type: "disabled" } };
  if (control === "token-budget") return { thinking: { type: "enabled", budgetTokens: TOKEN_BUDGETS[level] } };
  return { thinking: { type: "adaptive" }, effort: CLAUDE_EFFORTS[level] };
}

function bedrockReasoning(level: ModelLevel, control: ReasoningControl): JsonObject {
  if (level === "off") return { type: "disabled" };
  if (control === "token-budget") return { type: "enabled", budgetTokens: TOKEN_BUDGETS[level] };
  // Models of other makers take an effort alone.
  return control === "adaptive-effort"
    ? { type: "adaptive", maxReasoningEffort: CLAUDE_EFFORTS[level] }
    : { maxReasoningEffort: CLAUDE_EFFORTS[level] };
}

function geminiThinking(modelId: string, level: ModelLevel): JsonObject {
  if (modelId.includes("gemini-2.5")) return { thinkingBudget: TOKEN_BUDGETS[level] };
  // Only some of the small models think as little as that, and none has a level above high.
  const hasMinimal = /gemini-3(\.[1-6])?-flash|flash-lite/.test(modelId);
  if (level === "minimal") return { thinkingLevel: hasMinimal ? "minimal" : "low" };
  return { thinkingLevel: level === "maximum" ? "high" : level };
}
