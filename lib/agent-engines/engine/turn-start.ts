import type { EngineInput, McpServerEntry, RunPayload } from "../run-payload.ts";

/** What is known of a run's turn at once, before its workspace is open. */
export type TurnStart = {
  runId: string;
  model: string;
  reasoning?: EngineInput["reasoning"];
  /** Whole and final. */
  systemPrompt: string;
  mcpServers: Record<string, McpServerEntry>;
  /** The question that an earlier process of this run paused on, and its answer. */
  resume: EngineInput["resume"];
};

export function turnStart({ input }: RunPayload): TurnStart {
  const { queryId: runId, model, reasoning, systemPrompt, mcp, resume } = input;
  return { runId, model, reasoning, systemPrompt, mcpServers: mcp?.api.servers ?? {}, resume };
}
