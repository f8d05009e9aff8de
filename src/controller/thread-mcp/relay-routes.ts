import { z } from "zod";
import { cutText } from "#shared/cut-text.ts";
import type { Caller } from "./host/callers.ts";
import { HttpError, parseBody } from "./host/http-error.ts";
import type { Route } from "./host/routes.ts";
import { toolRoute } from "./host/routes.ts";

const MAX_FAILURE = 1_000;

const listBody = z.object({ server: z.string().min(1) });
const callBody = listBody.extend({
  tool: z.string().min(1),
  arguments: z.record(z.string(), z.unknown()).default({}),
});

/** The person's own MCP servers, as far as a run may use them. */
export interface ConnectedServers {
  /** The server's tools; none for a server that is not connected. */
  list(threadId: string, server: string): Promise<readonly { name: string }[]>;
  /** Null for what the run may not use. What is called ends when the signal aborts. */
  call(
    threadId: string,
    call: z.infer<typeof callBody>,
    run: { runId: string; signal: AbortSignal },
  ): Promise<object | null>;
}

/** Hands on what a run's relays ask of the person's own MCP servers. */
export function relayRoutes(servers: ConnectedServers): Route[] {
  return [
    toolRoute("POST /api/mcp-relay/list", async (caller, body) => {
      assertStarted(caller);
      return { tools: await servers.list(caller.threadId, parseBody(listBody, body).server) };
    }),
    toolRoute("POST /api/mcp-relay/call", async (caller, body, { requesterGone }) => {
      assertStarted(caller);
      const call = parseBody(callBody, body);
      const run = { runId: caller.run.id, signal: requesterGone };
      const result = await servers.call(caller.threadId, call, run).catch((error) => {
        const message = error instanceof Error ? error.message : "";
        throw new HttpError(502, cutText(message, MAX_FAILURE) || "The MCP server did not answer.");
      });
      if (!result) throw new HttpError(403, "You do not have permission to use this integration tool.");
      return result;
    }),
  ];
}

/** An agent starts its servers before its run counts as running. */
function assertStarted({ run }: Caller): void {
  if (run.status !== "running" && run.status !== "preparing")
    throw new HttpError(403, "Run is inactive or current permission was revoked");
}
