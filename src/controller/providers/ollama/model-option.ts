/*
 * Turns a model as Ollama describes it into a picker row and decides whether it can be used. The
 * caller first works out the context with effectiveContext and passes the result to
 * ollamaModelOption, which shows it and judges availability by it. A context that is not known
 * stays null throughout and makes the model unavailable.
 */
import type { ModelAvailability } from "#ipc/provider.ts";
import { reasoningCapabilityForModel } from "#lib/reasoning/capability.ts";
import { LOCAL_MODEL_ENGINE_PREFIX } from "#shared/engines/public-engine-id.ts";
import { MIN_LOCAL_CONTEXT } from "../local-models.ts";
import type { ProviderModel } from "../provider-module.ts";
import type { OllamaModel } from "./native-interface.ts";

/** The context that a model will really get, or null when nobody can tell. */
export function effectiveContext(
  { configuredContext, contextLength }: Pick<OllamaModel, "configuredContext" | "contextLength">,
  /** What it has now, when it is loaded. */
  loaded: number | null,
  ofServer: number | null,
): number | null {
  // The model's own parameter comes first, then the window it is loaded with, then the server's
  // default. A model loaded with 4,096 on a server set to 65,536 therefore counts as 4,096.
  const tokens = configuredContext ?? loaded ?? ofServer;
  // The model's own maximum caps the result: 65,536 configured on a model that takes 40,960 gives
  // 40,960.
  return tokens === null ? null : Math.min(tokens, contextLength ?? tokens);
}

export function ollamaModelOption(model: OllamaModel, order: number, contextWindow: number | null): ProviderModel {
  const { name, family, vision } = model;
  return {
    value: LOCAL_MODEL_ENGINE_PREFIX + name,
    provider: "custom-openai",
    modelId: name,
    label: name,
    description: ["Ollama on this Mac", model.parameterSize, model.quantization].filter(Boolean).join(" · "),
    searchText: `${name} local ai ollama ${family ?? ""}`.toLowerCase().trim(),
    groupLabel: "Local models",
    order,
    reasoningCapability: reasoningCapabilityForModel({ provider: "custom-openai", modelId: name }),
    contextWindow,
    vision,
    availability: availabilityOf(model, contextWindow),
  };
}

/**
 * Tools are checked first, because no context setting helps a model without them. That answer
 * carries no recovery, and the provider's summary relies on "context" appearing only where more
 * context would help.
 */
function availabilityOf({ tools }: OllamaModel, context: number | null): ModelAvailability {
  const unavailable = { state: "unavailable", reason: "setup-required" } as const;
  if (!tools) return { ...unavailable, message: "This model cannot call tools, which Tarn needs. Pick another model." };
  if (context === null)
    return {
      ...unavailable,
      message:
        "Tarn cannot tell how much context Ollama gives this model. Set Ollama's context length to at least 32K (Ollama settings, or OLLAMA_CONTEXT_LENGTH=32768), then check again.",
      recovery: "context",
    };
  if (context < MIN_LOCAL_CONTEXT)
    return {
      ...unavailable,
      message: `This model gets ${Math.round(context / 1_024)}K of context; Tarn needs at least 32K. Raise Ollama's context length (Ollama settings, or OLLAMA_CONTEXT_LENGTH=32768), then check again.`,
      recovery: "context",
    };
  return { state: "ready" };
}
