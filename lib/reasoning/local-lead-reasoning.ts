/*
 * Turns an engine id into a provider and a model id, then lets resolveReasoning judge the level
 * for that pair. An id that yields no model, and a level that the model refuses, both end in the
 * provider's default, so a run can start with a level that doesn't fit.
 */
import { parseClaudeCodeEngineId } from "#shared/engines/claude-code-engine-id.ts";
import { parseCodexEngineId } from "#shared/engines/codex-engine-id.ts";
import { parseApiEngineId, providerOfEngine } from "#shared/engines/engine-id.ts";
import { marlowModelId } from "#shared/engines/marlow-model.ts";
import { LOCAL_MODEL_ENGINE_PREFIX } from "#shared/engines/public-engine-id.ts";
import type { ReasoningLevel } from "#shared/product/model-effort.ts";
import type { ResolvedReasoning } from "./resolve-reasoning.ts";
import { resolveReasoning, UnsupportedReasoningLevel } from "./resolve-reasoning.ts";

/** Which reasoning a run gets. A model that does not take the level decides by itself. */
export function localLeadReasoning({
  engineId,
  reasoningLevel: level = "auto",
}: {
  engineId: string;
  reasoningLevel?: ReasoningLevel | undefined;
}): ResolvedReasoning {
  const model = modelOf(engineId);
  try {
    if (model) return resolveReasoning({ ...model, level });
  } catch (error) {
    // Just the refusal of a level is an expected outcome; other errors go on to the caller.
    if (!(error instanceof UnsupportedReasoningLevel)) throw error;
  }
  return { requested: level, effective: null, resolution: "provider-default" };
}

function modelOf(engineId: string): { provider: string; modelId: string } | null {
  switch (providerOfEngine(engineId)) {
    case "codex":
      // The parser goes in as a function so that what it throws lands in the try of ownModel.
      return ownModel("codex", () => parseCodexEngineId(engineId));
    case "claude":
      return ownModel("claude-code", () => parseClaudeCodeEngineId(engineId));
    case "marlow":
      return { provider: "custom-openai", modelId: marlowModelId(engineId)! };
    case "ollama":
      return { provider: "custom-openai", modelId: engineId.slice(LOCAL_MODEL_ENGINE_PREFIX.length) };
    case "api":
      return parseApiEngineId(engineId);
    default:
      return null;
  }
}

/** The model of an agent on this machine. */
function ownModel(provider: string, read: () => { model: string; nodeId?: string; hosted?: boolean }) {
  try {
    const { model, nodeId, hosted } = read();
    // An agent on another node, or a hosted one, counts as having no known model, so its level is
    // left to the provider.
    return nodeId || hosted ? null : { provider, modelId: model };
  } catch {
    return null; // An id that names no model has no levels either.
  }
}
