const NODE_ID = /^[0-9a-f]{8}-[0-9a-f]{4}-[1-8][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i;

/** How a command-line agent's engine ids are written: its prefix, then a model that may stand behind a node and "/". */
export type AgentGrammar = { agent: string; prefix: string; model: RegExp };

/** Takes an agent's engine id apart. The model is checked here; what the node may be differs between the agents. */
export function splitAgentEngineId(engineId: string, { agent, prefix, model: pattern }: AgentGrammar) {
  if (!engineId.startsWith(prefix)) throw new Error(`invalid ${agent} engine id: ${engineId}`);
  const text = engineId.slice(prefix.length).trim();
  const slash = text.indexOf("/");
  const model = text.slice(slash + 1);
  if (!pattern.test(model)) throw new Error(`invalid ${agent} model: ${model || "(empty)"}`);
  return { model, node: slash < 0 ? null : text.slice(0, slash) };
}

export function checkedNodeId(node: string, { agent }: AgentGrammar): string {
  if (!NODE_ID.test(node)) throw new Error(`invalid ${agent} Desktop node: ${node || "(empty)"}`);
  return node;
}
