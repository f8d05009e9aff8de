import { type AgentGrammar, checkedNodeId, splitAgentEngineId } from "./agent-engine-id.ts";

export const CODEX_PREFIX = "codex:";
const MODEL_ID = /^[a-z0-9][a-z0-9._-]*$/i;
const CODEX: AgentGrammar = { agent: "Codex", prefix: CODEX_PREFIX, model: MODEL_ID };

/** `nodeId` names another desktop machine; without it the model runs on this one. */
export type CodexEngine = { model: string; nodeId?: string };

/** Reads a Codex engine id; throws on one that is not well formed. */
export function parseCodexEngineId(engineId: string): CodexEngine {
  const { model, node } = splitAgentEngineId(engineId, CODEX);
  return node === null ? { model } : { model, nodeId: checkedNodeId(node, CODEX) };
}
