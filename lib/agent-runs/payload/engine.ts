import { localServerModel } from "#lib/agent-runs/local-model.ts";
import { CLAUDE_CODE_PREFIX, parseClaudeCodeEngineId } from "#shared/engines/claude-code-engine-id.ts";
import { CODEX_PREFIX, parseCodexEngineId } from "#shared/engines/codex-engine-id.ts";
import { parseApiEngineId } from "#shared/engines/engine-id.ts";
import { ownServerModelId } from "#shared/engines/own-server-model.ts";
import { type RunMode, runModeSchema } from "#shared/product/conversation.ts";

export type LocalEngine = { engineId: string; family: "codex" | "claude-code" | "api"; model: string };

/** What the person reads who sent a prompt without one. */
export const NO_MODEL_CHOSEN = "Choose a model for this run.";

/** The engine and model that an id names; fails with the sentence for the person when this application runs neither. */
export function resolveLocalEngine(engineId: string | null | undefined): LocalEngine {
  if (!engineId) throw new Error(NO_MODEL_CHOSEN);
  if (engineId.startsWith(CODEX_PREFIX)) {
    const { model, nodeId } = parseCodexEngineId(engineId);
    if (nodeId) throw new Error("This Codex model belongs to a Tarn Desktop machine, not this app.");
    return { engineId, family: "codex", model };
  }
  if (engineId.startsWith(CLAUDE_CODE_PREFIX)) {
    const { model, nodeId, hosted } = parseClaudeCodeEngineId(engineId);
    if (nodeId || hosted) throw new Error("This Claude model is not a Claude Code login on this Mac.");
    return { engineId, family: "claude-code", model };
  }
  const model = localServerModel(engineId) ?? ownServerModelId(engineId) ?? parseApiEngineId(engineId)?.modelId;
  if (!model) throw new Error("This model is not available in Tarn Local.");
  return { engineId, family: "api", model };
}

/** What the run may do: as its prompt asked, else as its thread is set. */
export function localRunMode(intent: { mode?: string | undefined }, threadMode: string | null | undefined): RunMode {
  return runModeSchema.safeParse(intent.mode || threadMode).data ?? "implementing";
}
