import { join } from "node:path";
import { RUN_AS_SCRIPT } from "#lib/agent-engines/environment.ts";
import type { McpConfig } from "./thread-mcp-config.ts";

/** One of the person's own servers, as a run knows it. */
export type RelayedServer = { serverKey: string; displayName: string };

type RelayRun = {
  runId: string;
  serverUrl: string;
  /** Allows the calls of this run and no other. */
  token: string;
  /** Holds the built relay. */
  scriptsDir: string;
};

/**
 * Gives a run the person's own servers, each through a relay: the application calls the server itself, so that no
 * credential reaches the run.
 */
export function relayMcpConfig(servers: readonly RelayedServer[], run: RelayRun): McpConfig | undefined {
  if (servers.length === 0) return undefined;
  const command = [process.execPath, join(run.scriptsDir, "local-mcp-relay.cjs")];
  const entryOf = ({ serverKey }: RelayedServer) => ({
    type: "local" as const,
    command,
    environment: {
      TARN_QUERY_ID: run.runId,
      TARN_SERVER_URL: run.serverUrl,
      TARN_LOCAL_MCP_TOKEN: run.token,
      TARN_MCP_SERVER_NAME: serverKey,
      [RUN_AS_SCRIPT]: "1",
    },
  });
  return {
    api: {
      servers: Object.fromEntries(servers.map((server) => [server.serverKey, entryOf(server)])),
      names: servers.map(({ displayName }) => displayName),
    },
  };
}
