/*
 * Builds the parts of an MCP server that a person adds by hand: an id made from its name, a
 * fallback description, a command, and the view that lists it beside other types. The functions
 * share no state.
 */
import { randomBytes } from "node:crypto";
import type { LocalMcpType } from "#ipc/mcp.ts";
import type { CustomMcpType, McpCommand } from "#shared/mcp/integration-type.ts";

const SLUG_MAX = 32;

const CUSTOM_MCP_ICON = "i-ph-plugs-connected";
const CUSTOM_MCP_GROUP = "Custom";

export const MCP_CUSTOM_MESSAGES = {
  noName: "Custom MCP servers require a name.",
  noServerUrl: "Remote MCP servers require a server URL.",
  nullByte: "Command values cannot contain null bytes.",
};

/** A new id at each call, so that two servers may have the same name. */
export function customMcpTypeId(name: string): string {
  // Each run of other characters becomes one dash, so "My Server!" gives "my-server". A name with
  // no a-z or 0-9 leaves nothing, and "server" stands in below.
  const slug = name
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, "-")
    .replace(/^-|-$/g, "")
    .slice(0, SLUG_MAX);
  return `custom-${slug || "server"}-${randomBytes(4).toString("hex")}`;
}

export function customMcpDescription(name: string, description = ""): string {
  return description.trim() || `Custom MCP server for ${name}.`;
}

/**
 * Keeps the variables' names with empty values, and leaves out `environment` when there are none.
 */
export function customMcpCommand(command: string[], envNames: string[]): McpCommand {
  if (envNames.length === 0) return { command };
  return {
    command,
    environment: Object.fromEntries(envNames.map((name) => [name, ""])),
  };
}

export function customView({ createdAt: _, ...type }: CustomMcpType): LocalMcpType {
  return {
    ...type,
    icon: CUSTOM_MCP_ICON,
    groupName: CUSTOM_MCP_GROUP,
    custom: true,
    unavailableReason: null,
  };
}
