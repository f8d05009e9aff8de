import { type ToolNaming, toolNaming } from "../agent-tools.ts";
import { WORKSPACE_MCP_SERVER } from "../claude-code/environment.ts";
import { type Fields, textOf } from "../loose-json.ts";
import { DESKTOP_TOOL_CATALOG, SHARED_DESKTOP_TOOLS } from "../tool-catalog.ts";

const NAMES = new Map<string, string>([
  // Codex has no questions of its own at all times, so it gets ours under the name that it knows.
  ["request_user_input", "AskUser"],
  ...Object.entries({ ...SHARED_DESKTOP_TOOLS, ...DESKTOP_TOOL_CATALOG }).map(
    ([name, { wireName }]) => [wireName, name] as const,
  ),
]);

/** The name of one of our tools, which Codex calls by its wire name. */
export const codexWorkspaceToolName = (raw: string): ToolNaming => toolNaming(NAMES.get(raw) ?? raw);

/** What the tool of a "dynamicToolCall" or "mcpToolCall" item is called in a run's events. */
export function codexToolName(item: Fields): ToolNaming {
  const tool = textOf(item["tool"]) || "unknown";
  const server = textOf(item["server"]);
  if (item["type"] === "dynamicToolCall") return codexWorkspaceToolName(tool);
  // Another server's tool is not ours, even if it is called "Read".
  if (server && server !== WORKSPACE_MCP_SERVER) return { name: "Fallback", originalName: `${server}__${tool}` };
  return toolNaming(tool.replace(`mcp__${WORKSPACE_MCP_SERVER}__`, "") || tool);
}
