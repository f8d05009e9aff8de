import { type AgentGrammar, checkedNodeId, splitAgentEngineId } from "./agent-engine-id.ts";

export const CLAUDE_CODE_PREFIX = "claude-code:";
/** An alias such as "sonnet", which the agent turns into a concrete model; "[1m]" asks for the long context window. */
const MODEL_ALIAS = /^[a-z0-9][a-z0-9._-]*(\[1m\])?$/i;
const CLAUDE_CODE: AgentGrammar = { agent: "Claude Code", prefix: CLAUDE_CODE_PREFIX, model: MODEL_ALIAS };

/**
 * `nodeId` names another desktop machine, `hosted` the product's hosted service (with `apiKey` on a metered key, else
 * on a subscription); with neither the model runs on this machine.
 */
export type ClaudeCodeEngine = { model: string; nodeId?: string; hosted?: true; apiKey?: true };

/** Reads a Claude Code engine id; throws on one that is not well formed. */
export function parseClaudeCodeEngineId(engineId: string): ClaudeCodeEngine {
  const { model, node } = splitAgentEngineId(engineId, CLAUDE_CODE);
  if (node === null) return { model };
  if (node === "hosted") return { model, hosted: true };
  if (node === "hosted-api") return { model, hosted: true, apiKey: true };
  return { model, nodeId: checkedNodeId(node, CLAUDE_CODE) };
}
