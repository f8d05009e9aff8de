import { randomBytes, timingSafeEqual } from "node:crypto";
import { once } from "node:events";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import type { ToolProtocol } from "#lib/mcp/servers/tool-protocol.ts";

const PATH = "/mcp/";

/**
 * Where an agent's program reaches tools over MCP: on this machine's own address, and nobody without the token. It loads
 * none of the tools, since the agent is started before them.
 */
export class ToolServer implements Disposable {
  readonly #token = randomBytes(32).toString("hex");
  readonly #server = createServer((request, response) => {
    this.#answer(request, response).catch((error) => response.destroy(error));
  });
  readonly #offered = Promise.withResolvers<void>();
  #protocols: Readonly<Record<string, ToolProtocol>> = {};

  static async start(): Promise<ToolServer> {
    const server = new ToolServer();
    // Time limits of a connection would be over when the machine wakes, just as the agent uses it again.
    Object.assign(server.#server, { keepAliveTimeout: 0, headersTimeout: 0, requestTimeout: 0 });
    // Any program of this machine can connect, and would never be cut off.
    server.#server.maxConnections = 256;
    await once(server.#server.listen(0, "127.0.0.1"), "listening");
    return server;
  }

  /** Serves tools under the names of their servers. Until then whoever asks for some waits. */
  offer(protocols: Readonly<Record<string, ToolProtocol>>): void {
    this.#protocols = protocols;
    this.#offered.resolve();
  }

  /** How the agent reaches the server of this name. */
  address(name: string): { url: string; headers: { Authorization: string } } {
    const { port } = this.#server.address() as AddressInfo;
    const url = `http://127.0.0.1:${port}${PATH}${encodeURIComponent(name)}`;
    return { url, headers: { Authorization: `Bearer ${this.#token}` } };
  }

  [Symbol.dispose](): void {
    for (const protocol of Object.values(this.#protocols)) protocol[Symbol.dispose]();
    this.#server.close();
    this.#server.closeAllConnections();
  }

  async #answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    if (!this.#isAllowed(request)) return void response.writeHead(401).end();
    if (request.method !== "POST") return void response.writeHead(405).end();
    const message = Buffer.concat(await request.toArray()).toString();
    await this.#offered.promise;
    const protocol = this.#protocols[decodeURIComponent(request.url!.slice(PATH.length))];
    if (!protocol) return void response.writeHead(404).end();
    const answer = await protocol.answer(message);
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
