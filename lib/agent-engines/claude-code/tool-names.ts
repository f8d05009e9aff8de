import { isCanonicalToolName, type ToolNaming } from "../agent-tools.ts";
import { WORKSPACE_MCP_SERVER } from "./environment.ts";

const WORKSPACE_PREFIX = `mcp__${WORKSPACE_MCP_SERVER}__`;

/** What a tool is called in a run's events, from Claude Code's name of it. */
export function claudeToolName(raw: string): ToolNaming {
  const name = raw.startsWith(WORKSPACE_PREFIX) ? raw.slice(WORKSPACE_PREFIX.length) : raw;
  if (isCanonicalToolName(name)) return { name };
  const [, server, tool] = /^mcp__([a-z0-9-]+)__(.+)$/i.exec(name) ?? [];
  return { name: "Fallback", originalName: server ? `${server}__${tool}` : name || raw };
}
