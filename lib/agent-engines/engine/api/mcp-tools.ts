/*
 * Asks the run's MCP servers side by side for their tools and turns each one into a model tool
 * whose calls go back to the server that listed it. A failure to list stays with its server: it is
 * logged and gives an empty list, so the tools of the others still count. The server's name goes
 * in front of the tool's, so `read` of a server `docs` starts out as `docs__read`.
 */
import type { ServedTool, ServedTools } from "#lib/mcp/servers/tool-protocol.ts";
import { acceptableToolName } from "../../acceptable-tool-name.ts";
import { outcomeOf } from "../call-tool.ts";
import type { Turn } from "../driver.ts";
import { fromMcpResult } from "../mcp-content.ts";
import { toolsOfServer } from "../mcp-servers.ts";
import type { ModelTool } from "./model-tool.ts";

/** The tools of a run's MCP servers, each under its server's name. A server that does not tell its tools has none. */
export async function mcpTools({
  askPerson,
  log,
  mcpServers,
}: Pick<Turn, "askPerson" | "log" | "mcpServers">): Promise<ModelTool[]> {
  const tools = await Promise.all(
    Object.entries(mcpServers).map(async ([name, entry]) => {
      try {
        const server = toolsOfServer(entry, askPerson);
        return (await server.list()).map((tool) => toolOf(name, server, tool));
      } catch (error) {
        log(`The MCP server ${name} does not tell its tools, so the run goes on without them.`, error);
        return [];
      }
    }),
  );
  return tools.flat();
}

/**
 * A tool without the read-only hint counts as one that changes something, so its calls run alone.
 */
function toolOf(server: string, served: ServedTools, tool: ServedTool): ModelTool {
  const { name, description = "", inputSchema, annotations } = tool;
  return {
    name: acceptableToolName(`${server}__${name}`),
    description,
    inputSchema,
    changes: annotations?.readOnlyHint !== true,
    call: (args, { id, signal }) =>
      outcomeOf(async () => {
        const call = { name, arguments: args as Record<string, unknown>, _meta: { callId: id } };
        return fromMcpResult(await served.call(call, signal));
      }),
  };
}
