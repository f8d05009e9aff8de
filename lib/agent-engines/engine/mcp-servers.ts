import { parse } from "node:path";
import { relayServer } from "#lib/mcp/servers/relay-server.ts";
import { threadServer } from "#lib/mcp/servers/thread-server.ts";
import { type ServedTools, ToolProtocol } from "#lib/mcp/servers/tool-protocol.ts";
import type { McpServerEntry } from "../run-payload.ts";
import type { Turn } from "./driver.ts";
import { fromMcpResult, toMcpResult } from "./mcp-content.ts";

/** The programs that MCP servers of runs are. Served in this process, they keep no agent waiting while they start. */
const PROGRAMS: Record<string, typeof threadServer> = { "thread-mcp": threadServer, "local-mcp-relay": relayServer };

/** The tools of an MCP server of the run. */
export function toolsOfServer(
  { command, environment = {}, toolCatalog }: McpServerEntry,
  askPerson: Turn["askPerson"] = null,
): ServedTools {
  const program = parse(command.at(-1)!).name;
  const serve = PROGRAMS[program];
  if (!serve) throw new Error(`The engine has no MCP server ${program}.`);
  const tools = serve(environment, askPerson);
  return toolCatalog ? { ...tools, list: () => toolCatalog } : tools;
}

/** The MCP servers of a run as an agent's program speaks with them. */
export function protocolsOf({
  askPerson,
  mcpServers,
  results,
}: Pick<Turn, "askPerson" | "mcpServers" | "results">): Record<string, ToolProtocol> {
  const protocols = Object.entries(mcpServers).map(([name, server]) => {
    const tools = toolsOfServer(server, askPerson);
    const call: ServedTools["call"] = async (...asked) =>
      toMcpResult(await results.fit(fromMcpResult(await tools.call(...asked))));
    return [name, new ToolProtocol({ ...tools, call })];
  });
  return Object.fromEntries(protocols);
}
