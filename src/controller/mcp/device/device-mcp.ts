import type { LocalMcpOverview, LocalMcpType, McpConnectResult, McpTestResult } from "#ipc/mcp.ts";
import type { McpCredentialPayload } from "#lib/mcp/credential-payload.ts";
import type { McpStore } from "../../storage/mcp.ts";

/** The outside MCP servers of this device, for whoever adds connections. */
export interface DeviceMcp {
  /** Stores new servers and connections. Their credentials are sealed before. */
  readonly store: McpStore;
  /** A server of the catalog or one that the person added, by its exact id. */
  type(id: string): LocalMcpType | null;
  overview(): LocalMcpOverview;
  /** Has main seal a credential. Never fails. */
  seal(payload: McpCredentialPayload): Promise<{ ok: true; ciphertext: string } | { ok: false; reason: string }>;
  /** Lists the connection's tools now and records the outcome. Never fails. */
  test(connectionId: string): Promise<McpTestResult>;
  /** Tests a connection that was just stored, and gives both as the window shows them. */
  connectResult(connectionId: string): Promise<McpConnectResult>;
}
