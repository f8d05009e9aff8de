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

  list(server: Asked): Promise<CachedTool[]> {
    return this.#use(server, ({ listToolsForServer }, asked) => listToolsForServer(asked, this.#fetchOf(asked)));
  }

  call(server: Asked, tool: string, args: Record<string, unknown>): Promise<McpToolResult> {
    return this.#use(server, ({ callServerTool }, asked) => callServerTool(asked, tool, args, this.#fetchOf(asked)));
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

/** Its credentials may have to be renewed first, for which nobody waits at a close either. */
type Asked = McpServer | Promise<McpServer>;
type Clients = typeof import("#lib/mcp/clients/server-tools.ts");
