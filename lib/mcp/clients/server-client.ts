import { Client } from "@modelcontextprotocol/sdk/client/index.js";
import { SSEClientTransport } from "@modelcontextprotocol/sdk/client/sse.js";
import { StreamableHTTPClientTransport } from "@modelcontextprotocol/sdk/client/streamableHttp.js";
import type { FetchLike, Transport } from "@modelcontextprotocol/sdk/shared/transport.js";
import { z } from "zod";
import { redactKeyEcho } from "#lib/ai-models/redact-key.ts";
import { cutText } from "#shared/cut-text.ts";
import { inTime } from "#shared/waiting.ts";
import type { CachedTool } from "./cached-tool.ts";
import { LocalTransport } from "./local-transport.ts";
import type { LocalMcpServer, RemoteMcpServer } from "./server.ts";
import { NotServed } from "./server.ts";
import { watchedFetch } from "./watched-fetch.ts";

const VERSION = "2.0.0";
/** Some servers answer with a whole page. */
const MAX_FAILURE = 1_000;

/** Every run is told of the tools, and most models read no more than twice this together. In characters. */
const MAX_TOOLS = 400_000;

/** Providers refuse these at the top of a schema. The server looks at the arguments itself. */
const REFUSED_AT_TOP = ["allOf", "anyOf", "enum", "not", "oneOf"];

const inputSchema = z
  .looseObject({
    type: z.literal("object").default("object"),
    properties: z.record(z.string(), z.unknown()).optional(),
  })
  .transform((schema) => Object.fromEntries(Object.entries(schema).filter(([key]) => !REFUSED_AT_TOP.includes(key))));
const listedTool = z.object({
  name: z.string().min(1),
  description: z.string().nullish(),
  inputSchema,
  annotations: z.looseObject({}).nullish(),
});
const toolPage = z.looseObject({
  // A provider refuses a whole request for one tool that is described otherwise, so the others go without it.
  tools: z.array(listedTool.nullable().catch(null)),
  nextCursor: z.string().nullish(),
});

const toolResult = z.looseObject({
  content: z.array(z.unknown()).catch([]),
  isError: z.unknown().optional(),
  structuredContent: z.unknown().optional(),
});
export type McpToolResult = { content: unknown[]; isError?: boolean; structuredContent?: unknown };

/** In this time a server hears that a call was cancelled. */
const CANCEL_MS = 1_000;

/** Speaks with a server. */
export class ServerClient implements AsyncDisposable {
  readonly #client: Client;
  readonly #transport: Transport;
  readonly #secrets: readonly string[];
  readonly #lost = Promise.withResolvers<never>();
  readonly #cancels = new Set<Promise<void>>();
  #isSpent = false;

  /** `name` is how the server knows what it is asked for. No failure tells the `secrets`, also where the server does. */
  constructor(name: string, open: (failed: (error: Error) => void) => Transport, secrets: readonly string[] = []) {
    this.#secrets = secrets;
    this.#client = new Client({ name, version: VERSION }, { capabilities: {} });
    this.#transport = open((error) => {
      this.#isSpent = true;
      this.#lost.reject(error);
    });
    this.#lost.promise.catch(() => {});
    const send = this.#transport.send.bind(this.#transport);
    this.#transport.send = (message, options) => {
      const sent = send(message, options);
      if ("method" in message && message.method === "notifications/cancelled") this.#cancels.add(sent.catch(() => {}));
      return sent;
    };
  }

  /** The server has ended, or may still work at something for which nobody waits. */
  get isSpent(): boolean {
    return this.#isSpent;
  }

  async connect(ms: number): Promise<void> {
    try {
      await this.#step("connect", ms, () => this.#client.connect(this.#transport));
    } catch (error) {
      this.#isSpent = true;
      throw error;
    }
  }

  listTools(ms: number): Promise<CachedTool[]> {
    return this.#step("listTools", ms, async () => {
      const tools = new Map<string, CachedTool>();
      let size = 0;
      let cursor: string | null | undefined;
      do {
        const page = await this.#client.request({ method: "tools/list", params: { cursor } }, toolPage);
        for (const tool of page.tools) if (tool && !tools.has(tool.name)) tools.set(tool.name, cachedTool(tool));
        size += JSON.stringify(page.tools).length;
        if (size > MAX_TOOLS) throw new Error("The server describes its tools at more length than agents can read.");
        cursor = page.nextCursor;
      } while (cursor);
      return [...tools.values()];
    });
  }

  /** The server is told when the signal aborts, or the time is over. */
  callTool(name: string, args: Record<string, unknown>, ms: number, signal?: AbortSignal): Promise<McpToolResult> {
    const late = new AbortController();
    const stop = signal ? AbortSignal.any([signal, late.signal]) : late.signal;
    stop.addEventListener("abort", () => {
      this.#isSpent = true;
    });
    const call = async () => {
      const params = { name, arguments: args };
      const { content, isError, structuredContent } = await this.#client.request(
        { method: "tools/call", params },
        toolResult,
        { signal: stop, timeout: 2 * ms },
      );
      return {
        content,
        ...(isError != null && { isError: Boolean(isError) }),
        ...(structuredContent != null && { structuredContent }),
      };
    };
    return this.#step(`callTool(${name})`, ms, call, () => late.abort());
  }

  async [Symbol.asyncDispose](): Promise<void> {
    if (this.#cancels.size > 0) await inTime(Promise.all(this.#cancels), CANCEL_MS, () => {});
    // A program that could not be started has nothing to end.
    await this.#client.close().catch(() => {});
    await this.#transport.close().catch(() => {});
  }

  async #step<Result>(name: string, ms: number, work: () => Promise<Result>, giveUp = () => {}): Promise<Result> {
    try {
      return await inTime(Promise.race([work(), this.#lost.promise]), ms, () => {
        this.#isSpent = true;
        giveUp();
        throw new Error(`${name} timed out after ${ms}ms`);
      });
    } catch (error) {
      if (error instanceof NotServed) throw error;
      const message = cutText(error instanceof Error ? error.message : String(error), MAX_FAILURE);
      throw new Error(this.#secrets.reduce(redactKeyEcho, message));
    }
  }
}

function cachedTool({ name, description, inputSchema, annotations }: z.infer<typeof listedTool>) {
  return {
    name,
    inputSchema,
    ...(description != null && { description }),
    ...(annotations != null && { annotations }),
  };
}

export function localClient(name: string, server: LocalMcpServer): ServerClient {
  return new ServerClient(name, (failed) => new LocalTransport(server, failed), server.secrets);
}

/** One client for each way to speak HTTP, in the order in which they are tried. */
export function remoteClients(name: string, server: RemoteMcpServer, fetch: FetchLike): (() => ServerClient)[] {
  const url = new URL(server.url);
  const headers = remoteMcpHeaders(server);
  const secrets = Object.values({ ...headers, Authorization: server.accessToken ?? headers["Authorization"] ?? "" });
  const requestInit = { headers };
  const watched = (answersTo: "GET" | "POST", failed: (error: Error) => void) => ({
    requestInit,
    fetch: watchedFetch(fetch, { answersTo, failed }),
  });
  return [
    () => new ServerClient(name, (failed) => new StreamableHTTPClientTransport(url, watched("POST", failed)), secrets),
    () => new ServerClient(name, (failed) => new SSEClientTransport(url, watched("GET", failed)), secrets),
  ];
}

function remoteMcpHeaders({ headers, accessToken }: RemoteMcpServer): Record<string, string> {
  return { ...headers, ...(accessToken && { Authorization: `Bearer ${accessToken}` }) };
}
