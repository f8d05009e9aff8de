import type { CachedTool } from "#lib/mcp/clients/cached-tool.ts";
import type { McpServer } from "#lib/mcp/clients/server.ts";
import type { McpToolResult } from "#lib/mcp/clients/server-client.ts";
import { localMcpFetch } from "#lib/network/no-redirect-fetch.ts";
import { unlessAborted } from "#shared/waiting.ts";

/** Asks outside servers. A remote one gets requests at its own address only. */
export class ServerTools {
  readonly #fetch: typeof fetch;
  readonly #closed = new AbortController();

  constructor(base: typeof fetch = fetch) {
    this.#fetch = base;
  }

  get isClosed(): boolean {
    return this.#closed.signal.aborted;
  }

  /** Nobody waits for a server any more. */
  close(): void {
    this.#closed.abort();
  }

  list(server: McpServer): Promise<CachedTool[]> {
    return this.#use(async ({ listToolsForServer }) => listToolsForServer(server, this.#fetchOf(server)));
  }

  call(server: McpServer, tool: string, args: Record<string, unknown>): Promise<McpToolResult> {
    return this.#use(async ({ callServerTool }) => callServerTool(server, tool, args, this.#fetchOf(server)));
  }

  #use<Result>(use: (clients: Clients) => Promise<Result>): Promise<Result> {
    // They are large, and most people have no such server.
    const clients = import("#lib/mcp/clients/server-tools.ts");
    return unlessAborted(clients.then(use), this.#closed.signal, () => {
      throw new Error("Tarnwick is closing.");
    });
  }

  #fetchOf(server: McpServer): typeof fetch {
    return server.type === "remote" ? localMcpFetch(server.url, this.#fetch) : this.#fetch;
  }
}

type Clients = typeof import("#lib/mcp/clients/server-tools.ts");
