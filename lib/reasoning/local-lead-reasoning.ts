import { CLAUDE_CODE_PREFIX, parseClaudeCodeEngineId } from "#shared/engines/claude-code-engine-id.ts";
import type { ReasoningLevel } from "#shared/product/model-effort.ts";
import type { ResolvedReasoning } from "./resolve-reasoning.ts";
import { resolveReasoning, UnsupportedReasoningLevel } from "./resolve-reasoning.ts";

/** Which reasoning a run gets. Only this machine's own Claude Code takes a level as it was asked for. */
export function localLeadReasoning({
  engineId,
  reasoningLevel: level = "auto",
}: {
  engineId: string;
  reasoningLevel?: ReasoningLevel | undefined;
}): ResolvedReasoning {
  const modelId = ownClaudeModel(engineId);
  try {
    if (modelId) return resolveReasoning({ provider: "claude-code", modelId, level });
  } catch (error) {
    if (!(error instanceof UnsupportedReasoningLevel)) throw error;
  }
  return { requested: level, effective: null, resolution: "provider-default" };
}

function ownClaudeModel(engineId: string): string | null {
  if (!engineId.startsWith(CLAUDE_CODE_PREFIX)) return null;
  try {
    const { model, nodeId, hosted } = parseClaudeCodeEngineId(engineId);
    return nodeId || hosted ? null : model;
  } catch {
    return null; // An id that names no model has no levels either.
  }
}
