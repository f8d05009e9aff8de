import type { FetchLike } from "@modelcontextprotocol/sdk/shared/transport.js";
import type { CachedTool } from "./cached-tool.ts";
import type { RunClients } from "./run-clients.ts";
import type { McpServer } from "./server.ts";
import { NotServed } from "./server.ts";
import type { McpToolResult, ServerClient } from "./server-client.ts";
import { localClient, remoteClients } from "./server-client.ts";

const PROBE_TIMEOUT_MS = 15_000;
/** Agents wait for a call somewhat longer. */
const CALL_TIMEOUT_MS = 55_000;

/** Who calls a tool, and how long they wait for it. */
export type CallingRun = { runId: string; signal: AbortSignal };

/** The tools of a server. `fetch` reaches a remote one. */
export async function listToolsForServer(server: McpServer, fetch: FetchLike): Promise<CachedTool[]> {
  const name = "tarn-catalog-refresh";
  const clients = server.type === "local" ? [() => localClient(name, server)] : remoteClients(name, server, fetch);
  return firstThatWorks(clients, async (client) => {
    await using listed = client;
    await listed.connect(PROBE_TIMEOUT_MS);
    return await listed.listTools(PROBE_TIMEOUT_MS);
  });
}

/** A server on this computer goes on for the run's next calls. */
export async function callServerTool(
  server: McpServer,
  tool: string,
  args: Record<string, unknown>,
  { fetch, runClients, run }: { fetch: FetchLike; runClients: RunClients; run: CallingRun },
): Promise<McpToolResult> {
  const call = (client: ServerClient) => client.callTool(tool, args, CALL_TIMEOUT_MS, run.signal);
  if (server.type === "local") return runClients.call(run.runId, server, call);
  // A call that may have reached the server is never sent again, so another way to it is tried only before that.
  await using client = await firstThatWorks(remoteClients("tarn-code-mode", server, fetch), async (opened) => {
    try {
      await opened.connect(CALL_TIMEOUT_MS);
      return opened;
    } catch (error) {
      await opened[Symbol.asyncDispose]();
      throw error;
    }
  });
  return await call(client);
}

async function firstThatWorks<Result>(
  clients: readonly (() => ServerClient)[],
  use: (client: ServerClient) => Promise<Result>,
): Promise<Result> {
  let failure: unknown;
  for (const open of clients) {
    try {
      return await use(open());
    } catch (error) {
      // What the server itself said tells more than how the next way failed.
      if (!(failure instanceof NotServed)) failure = error;
    }
  }
  throw failure;
}
