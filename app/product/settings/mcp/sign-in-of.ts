import type { LocalMcpConnection, LocalMcpType } from "#ipc/mcp.ts";

/** What the person gives to connect a server. One that they added is connected again as it was before. */
export function signInOf(type: LocalMcpType, connection?: LocalMcpConnection) {
  if (type.mcpConnectionType === "local") return "environment";
  if (!type.custom) return type.remoteAuth === "bearer" ? "token" : "browser";
  if (connection?.authMethod === "mcp_oauth") return "browser";
  return connection?.headerNames.length ? "headers" : "token";
}
