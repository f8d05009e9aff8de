import type { CachedTool } from "#lib/mcp/clients/cached-tool.ts";
import type { RunClients } from "#lib/mcp/clients/run-clients.ts";
import type { McpServer } from "#lib/mcp/clients/server.ts";
import type { McpToolResult } from "#lib/mcp/clients/server-client.ts";
import type { CallingRun } from "#lib/mcp/clients/server-tools.ts";
import { localMcpFetch } from "#lib/network/no-redirect-fetch.ts";
import { unlessAborted } from "#shared/waiting.ts";

/** Asks outside servers. A remote one gets requests at its own address only. */
export class ServerTools {
  readonly #fetch: typeof fetch;
  readonly #closed = new AbortController();
  #runClients: RunClients | null = null;

  constructor(base: typeof fetch = fetch) {
    this.#fetch = base;
  }

  get isClosed(): boolean {
    return this.#closed.signal.aborted;
  }

  /** Nobody waits for a server any more. */
  close(): void {
    this.#closed.abort();
    this.#runClients?.endAll();
  }

  /** The servers that went on for the run's calls end with it. */
  runEnded(runId: string): void {
    this.#runClients?.endRun(runId);
  }

  list(server: Asked): Promise<CachedTool[]> {
    return this.#use(server, ({ listToolsForServer }, asked) => listToolsForServer(asked, this.#fetchOf(asked)));
  }

  call(server: Asked, { tool, args, run }: RelayedCall): Promise<McpToolResult> {
    return this.#use(server, async ({ callServerTool }, asked) => {
      const { RunClients } = await import("#lib/mcp/clients/run-clients.ts");
      run.signal.throwIfAborted();
      this.#runClients ??= new RunClients();
      return callServerTool(asked, tool, args, { fetch: this.#fetchOf(asked), runClients: this.#runClients, run });
    });
  }

  #use<Result>(server: Asked, use: (clients: Clients, asked: McpServer) => Promise<Result>): Promise<Result> {
    // They are large, and most people have no such server.
    const ready = Promise.all([import("#lib/mcp/clients/server-tools.ts"), server]);
    return unlessAborted(
      ready.then(([clients, asked]) => use(clients, asked)),
      this.#closed.signal,
      () => {
        throw new Error("Tarnwick is closing.");
      },
    );
  }

  #fetchOf(server: McpServer): typeof fetch {
    return server.type === "remote" ? localMcpFetch(server.url, this.#fetch) : this.#fetch;
  }
}

/** The call of a tool for a run. */
export type RelayedCall = { tool: string; args: Record<string, unknown>; run: CallingRun };

/** Its credentials may have to be renewed first, for which nobody waits at a close either. */
type Asked = McpServer | Promise<McpServer>;
type Clients = typeof import("#lib/mcp/clients/server-tools.ts");
