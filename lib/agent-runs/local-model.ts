import { CLAUDE_CODE_PREFIX, parseClaudeCodeEngineId } from "#shared/engines/claude-code-engine-id.ts";
import { CODEX_PREFIX, parseCodexEngineId } from "#shared/engines/codex-engine-id.ts";
import { marlowModelId } from "#shared/engines/marlow-model.ts";
import { LOCAL_MODEL_ENGINE_PREFIX } from "#shared/engines/public-engine-id.ts";

/** A model that this machine runs or has its own login for. */
export type LocalModel = { family: "codex" | "claude-code" | "api"; engineId: string; model: string };

/** The local model that an engine id names; null for another machine's, a hosted one and an API key's. */
export function parseLocalModel(engineId: string): LocalModel | null {
  if (engineId.startsWith(CODEX_PREFIX)) {
    const codex = parsed(parseCodexEngineId, engineId);
    return codex && !codex.nodeId ? { family: "codex", engineId, model: codex.model } : null;
  }
  if (engineId.startsWith(CLAUDE_CODE_PREFIX)) {
    const claude = parsed(parseClaudeCodeEngineId, engineId);
    return claude && !claude.nodeId && !claude.hosted ? { family: "claude-code", engineId, model: claude.model } : null;
  }
  const model = localServerModel(engineId);
  return model ? { family: "api", engineId, model } : null;
}

/** The name by which a local model server knows an engine id's model; null when no such server runs it. */
export function localServerModel(engineId: string): string | null {
  if (!engineId.startsWith(LOCAL_MODEL_ENGINE_PREFIX)) return null;
  return marlowModelId(engineId) ?? (engineId.slice(LOCAL_MODEL_ENGINE_PREFIX.length) || null);
}

function parsed<Engine>(parse: (engineId: string) => Engine, engineId: string): Engine | null {
  try {
    return parse(engineId);
  } catch {
    return null; // an id that names no model
  }
}
