import type { ServedTool, ServedTools } from "#lib/mcp/servers/tool-protocol.ts";
import type { AgentToolCall } from "../agents/tool-calls.ts";
import { callIdOf } from "../call-meta.ts";
import { inputSchemaOf } from "../input-schema.ts";
import { toMcpResult } from "../mcp-content.ts";
import type { EngineTool, ToolOutcome } from "../tool.ts";

type CallTool = (call: AgentToolCall, signal: AbortSignal) => Promise<ToolOutcome>;

/** The run's own tools for Claude Code, which reaches tools only over MCP. */
export function workspaceServer(tools: readonly EngineTool[], callTool: CallTool): ServedTools {
  // Made while Claude Code starts, which then waits for it.
  const list = tools.map(listed);
  return {
    name: "tarnwick",
    list: () => list,
    async call({ name, arguments: args, _meta }, signal) {
      const tool = tools.find((offered) => offered.name === name);
      const id = callIdOf(_meta);
      return toMcpResult(await callTool({ id, tool, name, args }, signal));
    },
  };
}

function listed(tool: EngineTool): ServedTool {
  const { name, description, changes } = tool;
  // Calls of tools that only read run side by side.
  return { name, description, inputSchema: inputSchemaOf(tool), annotations: { readOnlyHint: !changes } };
}
