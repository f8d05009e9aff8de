import type { Log } from "#lib/log.ts";
import { relayMcpConfig } from "#lib/mcp/relay-config.ts";
import type { McpConfig } from "#lib/mcp/thread-mcp-config.ts";
import { cutText } from "#shared/cut-text.ts";
import type { RunServers } from "../../mcp/run-servers.ts";
import type { RunBus } from "../../streams/run-bus.ts";
import type { PreparationInput } from "../coordinator/services.ts";

const MAX_NOTE = 200;

export type ConnectedMcpOptions = { runServers: Pick<RunServers, "offered">; bus: Pick<RunBus, "publish">; log: Log };

/** The outside MCP servers that a run can use, which its transcript names. Without them the run starts all the same. */
export async function connectedMcp(
  { runId, threadId, threadMcp, resume }: Pick<PreparationInput, "resume" | "runId" | "threadId" | "threadMcp">,
  { runServers, bus, log }: ConnectedMcpOptions,
): Promise<McpConfig | undefined> {
  // What the relays of these servers ask goes where the thread's own tools do.
  if (!threadMcp) return undefined;
  const tell = (label: string, note: string) =>
    bus
      .publish(runId, { kind: "status", data: { label, note } })
      .catch((error) => log("Could not record the MCP status.", error));
  try {
    const config = relayMcpConfig(await runServers.offered(threadId), { ...threadMcp, runId });
    if (config && !resume) await tell("MCP integrations configured", config.api.names.join(", "));
    return config;
  } catch (error) {
    log("Could not read the MCP connections for a run; it starts without them.", error);
    const reason = (error instanceof Error && error.message) || "The MCP connections could not be read.";
    await tell("MCP integrations unavailable", cutText(reason, MAX_NOTE));
    return undefined;
  }
}
