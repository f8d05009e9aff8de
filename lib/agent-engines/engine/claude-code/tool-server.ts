import { randomBytes, timingSafeEqual } from "node:crypto";
import { once } from "node:events";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { z } from "zod";
import { ToolProtocol } from "#lib/mcp/servers/tool-protocol.ts";
import type { AgentToolCall } from "../agents/tool-calls.ts";
import { inputSchemaOf } from "../call-tool.ts";
import type { EngineTool, ToolContent, ToolOutcome } from "../tool.ts";

/** Claude Code says here under which id its own stream tells of the call. */
const callMetaSchema = z.object({ "claudecode/toolUseId": z.string() });

type CallTool = (call: AgentToolCall, signal: AbortSignal) => Promise<ToolOutcome>;
type Offer = { tools: readonly EngineTool[]; call: CallTool };

/**
 * Offers the run's tools to Claude Code, which reaches tools only over MCP. It answers on this machine's own address,
 * and nobody without the token.
 */
export class ToolServer implements Disposable {
  readonly #token = randomBytes(32).toString("hex");
  readonly #server = createServer((request, response) => {
    this.#answer(request, response).catch((error) => response.destroy(error));
  });
  readonly #offer = Promise.withResolvers<Offer>();
  readonly #protocol = new ToolProtocol({
    name: "tarnwick",
    list: async () => (await this.#offer.promise).tools.map(listed),
    call: async ({ name, arguments: args, _meta }, signal) => {
      const { tools, call } = await this.#offer.promise;
      const tool = tools.find((offered) => offered.name === name);
      const id = callMetaSchema.parse(_meta)["claudecode/toolUseId"];
      const { ok, content } = await call({ id, tool, name, args }, signal);
      return { content: content.map(toMcpContent), isError: !ok };
    },
  });

  static async start(): Promise<ToolServer> {
    const server = new ToolServer();
    await once(server.#server.listen(0, "127.0.0.1"), "listening");
    return server;
  }

  /** Until then whoever asks for tools waits. */
  offer(tools: readonly EngineTool[], call: CallTool): void {
    this.#offer.resolve({ tools, call });
  }

  /** How Claude Code finds it. Without the time limit it gives up a call that is silent for five minutes. */
  entry(timeout: number): object {
    const { port } = this.#server.address() as AddressInfo;
    const headers = { Authorization: `Bearer ${this.#token}` };
    return { type: "http", url: `http://127.0.0.1:${port}/mcp`, headers, timeout };
  }

  [Symbol.dispose](): void {
    this.#protocol[Symbol.dispose]();
    this.#server.close();
    this.#server.closeAllConnections();
  }

  async #answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    if (!this.#isAllowed(request)) return void response.writeHead(401).end();
    if (request.method !== "POST") return void response.writeHead(405).end();
    const answer = await this.#protocol.answer(JSON.parse(Buffer.concat(await request.toArray()).toString()));
    if (!answer) return void response.writeHead(202).end();
    response.writeHead(200, { "content-type": "application/json" });
    response.end(JSON.stringify(answer));
  }

  #isAllowed({ headers }: IncomingMessage): boolean {
    const given = Buffer.from(headers.authorization ?? "");
    const wanted = Buffer.from(`Bearer ${this.#token}`);
    return given.length === wanted.length && timingSafeEqual(given, wanted);
  }
}

function listed(tool: EngineTool): object {
  const { name, description, changes } = tool;
  // Calls of tools that only read run side by side.
  return { name, description, inputSchema: inputSchemaOf(tool), annotations: { readOnlyHint: !changes } };
}

const toMcpContent = (part: ToolContent): object =>
  part.type === "text" ? part : { type: "image", mimeType: part.mediaType, data: part.base64 };
