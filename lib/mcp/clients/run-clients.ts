import type { LocalMcpServer } from "./server.ts";
import type { McpToolResult, ServerClient } from "./server-client.ts";
import { localClient } from "./server-client.ts";

const CONNECT_TIMEOUT_MS = 15_000;
/** A server that no call has needed for so long is started anew for the next one. */
const IDLE_MS = 10 * 60_000;

type Kept = { client: ServerClient; connected: Promise<void>; calls: number; idle?: NodeJS.Timeout };

/**
 * The servers on this computer that runs have called. Each goes on until its run ends, since many keep for the next call
 * what one has opened: a page, a debugger, a session.
 */
export class RunClients {
  readonly #runs = new Map<string, Map<string, Kept>>();

  async call(
    runId: string,
    server: LocalMcpServer,
    use: (client: ServerClient) => Promise<McpToolResult>,
  ): Promise<McpToolResult> {
    const key = JSON.stringify([server.command, server.cwd, server.environment]);
    const kept = this.#open(runId, key, server);
    kept.calls++;
    clearTimeout(kept.idle);
    try {
      await kept.connected;
      return await use(kept.client);
    } finally {
      kept.calls--;
      if (kept.client.isSpent) this.#forget(runId, key, kept);
      if (kept.calls === 0) {
        if (kept.client.isSpent) void kept.client[Symbol.asyncDispose]();
        else kept.idle = setTimeout(() => this.#end(runId, key, kept), IDLE_MS).unref();
      }
    }
  }

  /** No call of this run comes any more. */
  endRun(runId: string): void {
    for (const [key, kept] of this.#runs.get(runId) ?? []) this.#end(runId, key, kept);
  }

  endAll(): void {
    for (const runId of this.#runs.keys()) this.endRun(runId);
  }

  #open(runId: string, key: string, server: LocalMcpServer): Kept {
    const ofRun = this.#runs.get(runId) ?? new Map<string, Kept>();
    this.#runs.set(runId, ofRun);
    const current = ofRun.get(key);
    if (current && !current.client.isSpent) return current;
    const client = localClient("tarn-local-relay", server);
    const opened: Kept = { client, connected: client.connect(CONNECT_TIMEOUT_MS), calls: 0 };
    ofRun.set(key, opened);
    return opened;
  }

  #forget(runId: string, key: string, kept: Kept): void {
    const ofRun = this.#runs.get(runId);
    if (ofRun?.get(key) === kept) ofRun.delete(key);
    if (ofRun?.size === 0) this.#runs.delete(runId);
  }

  #end(runId: string, key: string, kept: Kept): void {
    clearTimeout(kept.idle);
    this.#forget(runId, key, kept);
    void kept.client[Symbol.asyncDispose]();
  }
}
