import { randomBytes, timingSafeEqual } from "node:crypto";
import { once } from "node:events";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { z } from "zod";
import type { AgentToolCall } from "../agents/tool-calls.ts";
import { inputSchemaOf } from "../call-tool.ts";
import type { EngineTool, ToolContent, ToolOutcome } from "../tool.ts";

const METHOD_NOT_FOUND = -32_601;

const requestSchema = z.object({
  id: z.union([z.string(), z.number()]).optional(),
  method: z.string(),
  params: z.looseObject({}).default({}),
});
const callSchema = z.object({
  name: z.string(),
  arguments: z.record(z.string(), z.unknown()).default({}),
  /** Claude Code says here under which id its own stream tells of the call. */
  _meta: z.object({ "claudecode/toolUseId": z.string() }),
});
const cancelledSchema = z.object({ requestId: z.union([z.string(), z.number()]) });

type ToolServerOptions = {
  tools: readonly EngineTool[];
  call(call: AgentToolCall, signal: AbortSignal): Promise<ToolOutcome>;
};

/**
 * Offers the run's tools to Claude Code, which reaches tools only over MCP. It answers on this machine's own address,
 * and nobody without the token.
 */
export class ToolServer implements Disposable {
  readonly #options: ToolServerOptions;
  readonly #token = randomBytes(32).toString("hex");
  readonly #server = createServer((request, response) => {
    this.#answer(request, response).catch((error) => response.destroy(error));
  });
  readonly #calls = new Map<string | number, AbortController>();

  private constructor(options: ToolServerOptions) {
    this.#options = options;
  }

  static async start(options: ToolServerOptions): Promise<ToolServer> {
    const server = new ToolServer(options);
    await once(server.#server.listen(0, "127.0.0.1"), "listening");
    return server;
  }

  /** How Claude Code finds it. Without the time limit it gives up a call that is silent for five minutes. */
  entry(timeout: number): object {
    const { port } = this.#server.address() as AddressInfo;
    const headers = { Authorization: `Bearer ${this.#token}` };
    return { type: "http", url: `http://127.0.0.1:${port}/mcp`, headers, timeout };
  }

  [Symbol.dispose](): void {
    this.#server.close();
    this.#server.closeAllConnections();
  }

  async #answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    if (!this.#isAllowed(request)) return void response.writeHead(401).end();
    if (request.method !== "POST") return void response.writeHead(405).end();
    const { id, method, params } = requestSchema.parse(JSON.parse(Buffer.concat(await request.toArray()).toString()));
    if (id === undefined) {
      if (method === "notifications/cancelled") this.#calls.get(cancelledSchema.parse(params).requestId)?.abort();
      return void response.writeHead(202).end();
    }
    const answer = await this.#resultOf(id, method, params);
    response.writeHead(200, { "content-type": "application/json" });
    response.end(JSON.stringify({ jsonrpc: "2.0", id, ...answer }));
  }

  #isAllowed({ headers }: IncomingMessage): boolean {
    const given = Buffer.from(headers.authorization ?? "");
    const wanted = Buffer.from(`Bearer ${this.#token}`);
    return given.length === wanted.length && timingSafeEqual(given, wanted);
  }

  async #resultOf(id: string | number, method: string, params: Record<string, unknown>): Promise<object> {
    if (method === "initialize") {
      const serverInfo = { name: "tarnwick", version: "1" };
      return { result: { protocolVersion: params["protocolVersion"], capabilities: { tools: {} }, serverInfo } };
    }
    if (method === "tools/list") return { result: { tools: this.#options.tools.map(listed) } };
    if (method === "tools/call") return { result: await this.#call(id, callSchema.parse(params)) };
    return { error: { code: METHOD_NOT_FOUND, message: `${method} is not available.` } };
  }

  async #call(id: string | number, { name, arguments: args, _meta }: z.infer<typeof callSchema>): Promise<object> {
    const stop = new AbortController();
    this.#calls.set(id, stop);
    const tool = this.#options.tools.find((offered) => offered.name === name);
    const call = { id: _meta["claudecode/toolUseId"], tool, name, args };
    const { ok, content } = await this.#options.call(call, stop.signal);
    this.#calls.delete(id);
    return { content: content.map(toMcpContent), isError: !ok };
  }
}

function listed(tool: EngineTool): object {
  const { name, description, changes } = tool;
  // Calls of tools that only read run side by side.
  return { name, description, inputSchema: inputSchemaOf(tool), annotations: { readOnlyHint: !changes } };
}

const toMcpContent = (part: ToolContent): object =>
  part.type === "text" ? part : { type: "image", mimeType: part.mediaType, data: part.base64 };
