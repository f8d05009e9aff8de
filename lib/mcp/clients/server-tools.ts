import type { FetchLike } from "@modelcontextprotocol/sdk/shared/transport.js";
import type { CachedTool } from "./cached-tool.ts";
import type { McpServer } from "./server.ts";
import type { McpToolResult, ServerClient } from "./server-client.ts";
import { localClient, remoteClients } from "./server-client.ts";

const PROBE_TIMEOUT_MS = 15_000;
const CONNECT_TIMEOUT_MS = 15_000;
/** Agents wait for a call somewhat longer. */
const CALL_TIMEOUT_MS = 55_000;

/** The tools of a server. `fetch` reaches a remote one. */
export async function listToolsForServer(server: McpServer, fetch: FetchLike): Promise<CachedTool[]> {
  const name = "tarn-catalog-refresh";
  const clients = server.type === "local" ? [() => localClient(name, server)] : remoteClients(name, server, fetch);
  let failure: unknown;
  for (const open of clients) {
    try {
      await using client = open();
      await client.connect(PROBE_TIMEOUT_MS);
      return await client.listTools(PROBE_TIMEOUT_MS);
    } catch (error) {
      failure = error;
    }
  }
  throw failure;
}

export async function callServerTool(
  server: McpServer,
  tool: string,
  args: Record<string, unknown>,
  fetch: FetchLike,
): Promise<McpToolResult> {
  await using client = await connected(server, fetch);
  return await client.callTool(tool, args, CALL_TIMEOUT_MS);
}

/** A call that may have reached the server is never sent again, so another way to it is tried only before that. */
async function connected(server: McpServer, fetch: FetchLike): Promise<ServerClient> {
  const isLocal = server.type === "local";
  const clients = isLocal
    ? [() => localClient("tarn-local-relay", server)]
    : remoteClients("tarn-code-mode", server, fetch);
  let failure: unknown;
  for (const open of clients) {
    const client = open();
    try {
      await client.connect(isLocal ? CONNECT_TIMEOUT_MS : CALL_TIMEOUT_MS);
      return client;
    } catch (error) {
      failure = error;
      await client[Symbol.asyncDispose]();
    }
  }
  throw failure;
}
