import { CLAUDE_CODE_PREFIX, parseClaudeCodeEngineId } from "#shared/engines/claude-code-engine-id.ts";
import type { ReasoningLevel } from "#shared/product/model-effort.ts";

const LEVELS: readonly ReasoningLevel[] = ["low", "medium", "high", "maximum"];
/** The models with which Claude Code also runs its own workflows. */
const HAS_ULTRACODE = /opus|sonnet|fable/i;

/** How a run's main model is told how much to reason. */
export type LeadReasoning = {
  requested: ReasoningLevel;
  /** Null while the provider decides. */
  effective: Exclude<ReasoningLevel, "auto"> | null;
  resolution: "provider-default" | "explicit";
};

/** Which reasoning a run gets. Only this machine's own Claude Code takes a level as it was asked for. */
export function localLeadReasoning({
  engineId,
  reasoningLevel: requested = "auto",
}: {
  engineId: string;
  reasoningLevel?: ReasoningLevel | undefined;
}): LeadReasoning {
  if (requested === "auto" || !takesLevel(engineId, requested))
    return { requested, effective: null, resolution: "provider-default" };
  return { requested, effective: requested, resolution: "explicit" };
}

function takesLevel(engineId: string, level: ReasoningLevel): boolean {
  if (!engineId.startsWith(CLAUDE_CODE_PREFIX)) return false;
  try {
    const { model, nodeId, hosted } = parseClaudeCodeEngineId(engineId);
    if (nodeId || hosted) return false;
    return LEVELS.includes(level) || (level === "ultracode" && HAS_ULTRACODE.test(model));
  } catch {
    return false; // An id that names no model has no levels either.
  }
}
