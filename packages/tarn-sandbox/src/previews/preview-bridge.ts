import { once } from "node:events";
import type { ClientRequest, IncomingMessage, ServerResponse } from "node:http";
import { request as ask, createServer } from "node:http";
import type { AddressInfo, Socket } from "node:net";
import { connect } from "node:net";
import { pipeline } from "node:stream/promises";
import { framedCookie } from "#shared/framed-cookie.ts";
import type { PreviewTarget } from "../sandboxes/dependencies.ts";
import { routeOf, SocketAddresses } from "./app-address.ts";
import type { BridgeAsset } from "./bridge-tag.ts";
import { BRIDGE_PATH, injectBridgeTag, shouldInjectPreviewBridge } from "./bridge-tag.ts";
import { PREVIEW_ASK_PATH } from "./caddy-config.ts";
import { SANDBOX_ERROR_PAGE } from "./error-page.ts";
import { PageHead } from "./page-head.ts";

const PREVIEW_SNAPDOM_PATH = "/_tarn/snapdom.js";
const CONNECT_TIMEOUT_MS = 10_000;
const HEADERS_TIMEOUT_MS = 120_000;
const INJECTED_PAGE_MAX = 20 * 1_024 * 1_024;

const HOP_BY_HOP = [
  "connection",
  "keep-alive",
  "proxy-authenticate",
  "proxy-authorization",
  "proxy-connection",
  "te",
  "trailer",
  "transfer-encoding",
  "upgrade",
];

/** The window shows apps in a frame, which these would forbid. */
const FRAME_POLICIES = ["x-frame-options", "content-security-policy"];
/** Tells a program of this machine that a host is served, also while its app still starts. */
const SERVED = ["X-Tarn-Sandbox-Route", "1"];

type Route = PreviewTarget["routes"][number];

/**
 * Stands between Caddy's HTTPS and the apps, and leads each request to its app's port. It lets nothing through but requests
 * for known hosts, so that no page reaches an app under a name of its own, and puts our script into the pages on their way
 * back. Apps come and go here without a word to Caddy, which would end every WebSocket with each new configuration.
 */
export class PreviewBridge {
  readonly #asset: BridgeAsset | null;
  readonly #server = createServer({ keepAliveTimeout: 0, requestTimeout: 0 });
  /** Every open connection, also those that are no longer HTTP. */
  readonly #sockets = new Set<Socket>();
  /** When each host was last asked for something, and the hosts of the connections that stay open. */
  readonly #askedAt = new Map<string, number>();
  readonly #tunnels = new Map<Socket, string>();
  readonly #socketAddresses = new SocketAddresses();
  #port = 0;
  #httpsPort = 0;
  #routes = new Map<string, Route[]>();

  constructor(asset: BridgeAsset | null) {
    this.#asset = asset;
    this.#server
      .on("connection", (socket) => this.#track(socket))
      .on("request", (request, response) => void this.#answer(request, response).catch(() => fail(response)))
      .on("upgrade", (request, _socket, head) => this.#tunnel(request, head))
      .on("clientError", (_error, socket) => socket.destroy());
  }

  /** When somebody last used one of the hosts; null for never. */
  usedAt(hosts: readonly string[]): number | null {
    if ([...this.#tunnels.values()].some((host) => hosts.includes(host))) return Date.now();
    const times = hosts.flatMap((host) => this.#askedAt.get(host) ?? []);
    return times.length > 0 ? Math.max(...times) : null;
  }

  /** What it serves from then on. Connections that are open stay so. */
  configure(targets: readonly PreviewTarget[], httpsPort: number): void {
    this.#httpsPort = httpsPort;
    this.#routes = new Map(targets.map(({ host }) => [host, []]));
    for (const { host, routes } of targets) this.#routes.get(host)!.push(...routes);
  }

  /** Gives the port at which it listens from then on. */
  async start(): Promise<number> {
    if (this.#port === 0) {
      this.#server.listen(0, "127.0.0.1");
      await once(this.#server, "listening");
      this.#port = (this.#server.address() as AddressInfo).port;
    }
    return this.#port;
  }

  async close(): Promise<void> {
    if (this.#port === 0) return;
    this.#port = 0;
    const closed = once(this.#server, "close");
    this.#server.close();
    for (const socket of this.#sockets) socket.destroy();
    await closed;
  }

  #track(socket: Socket): Socket {
    this.#sockets.add(socket);
    return socket.once("close", () => this.#sockets.delete(socket));
  }

  async #answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { method, url = "/" } = request;
    const path = url.split("?", 1)[0]!;
    if (path === PREVIEW_ASK_PATH) {
      response.writeHead(this.#mayHaveCertificate(request) ? 200 : 403).end();
      return;
    }
    const routes = this.#routesFor(request);
    if (!routes) {
      response.writeHead(403, { connection: "close" }).end("Refused: unexpected Host header.");
      return;
    }
    const script = this.#scriptAt(path);
    if (script === undefined || (method !== "GET" && method !== "HEAD")) {
      const route = routeOf(routes, path);
      if (request.headers["x-tarn-route-probe"] === "1") response.writeHead(204, SERVED).end();
      else if (route) await this.#forward(request, response, route);
      else response.writeHead(404, SERVED).end("No app is served at this path.");
      return;
    }
    const headers = {
      "content-type": "application/javascript; charset=utf-8",
      "content-length": Buffer.byteLength(script),
      "cache-control": "no-store",
    };
    response.writeHead(200, headers).end(method === "HEAD" ? undefined : script);
  }

  /** Caddy asks this before it makes a certificate. */
  #mayHaveCertificate({ method, headers, url = "" }: IncomingMessage): boolean {
    const domain = new URLSearchParams(url.slice(PREVIEW_ASK_PATH.length)).get("domain");
    const isCaddy = method === "GET" && headers.host === `127.0.0.1:${this.#port}`;
    return isCaddy && domain !== null && this.#routes.has(domain);
  }

  /** Where the asked host leads; nothing for one that is not served. */
  #routesFor({ headers }: IncomingMessage): readonly Route[] | undefined {
    const asked = headers.host?.toLowerCase() ?? "";
    const port = `:${this.#httpsPort}`;
    const host = asked.endsWith(port) ? asked.slice(0, -port.length) : "";
    const routes = this.#routes.get(host);
    if (routes) this.#askedAt.set(host, Date.now());
    return routes;
  }

  #scriptAt(path: string): string | undefined {
    if (!this.#asset) return undefined;
    const { script, snapdom } = this.#asset;
    if (path === PREVIEW_SNAPDOM_PATH) return snapdom;
    if (path !== BRIDGE_PATH) return undefined;
    const tell = `document.currentScript.setAttribute("data-tarn-dom-image-url", "${PREVIEW_SNAPDOM_PATH}");`;
    return snapdom === undefined ? script : `${tell}\n${script}`;
  }

  async #forward(request: IncomingMessage, response: ServerResponse, route: Route): Promise<void> {
    const port = portOf(route.target);
    if (port === 0) throw new Error("The app has no port at this machine."); // Node would ask at port 80.
    // A packed page could not take the script.
    const own = this.#asset ? ["Accept-Encoding", "identity"] : [];
    const headers = upstreamHeaders(request, route, [...HOP_BY_HOP, ...(this.#asset ? ["accept-encoding"] : [])]);
    const body = request.headers["transfer-encoding"] === undefined ? [] : ["Transfer-Encoding", "chunked"];
    const upstream = ask({
      host: "127.0.0.1",
      port,
      method: request.method,
      path: request.url,
      headers: [...headers, ...own, ...body],
      agent: false,
      insecureHTTPParser: true, // Browsers too show what small servers write in their own way.
    });
    response.once("close", () => upstream.destroy());
    request.pipe(upstream);
    const answer = await answerOf(upstream);
    if (this.#asset && takesBridge(request, answer)) await sendWithBridge(answer, response, this.#asset);
    else await send(answer, response);
  }

  #tunnel(request: IncomingMessage, head: Buffer): void {
    const client = request.socket.on("error", () => {}); // Its close says enough.
    const routes = this.#routesFor(request);
    if (!routes) {
      client.end("HTTP/1.1 403 Forbidden\r\nConnection: close\r\nContent-Length: 0\r\n\r\n");
      return;
    }
    const route = routeOf(routes, request.url!.split("?", 1)[0]!);
    if (!route) {
      client.end("HTTP/1.1 404 Not Found\r\nConnection: close\r\nContent-Length: 0\r\n\r\n");
      return;
    }
    this.#tunnels.set(request.socket, request.headers.host!.toLowerCase().replace(/:\d+$/, ""));
    client.once("close", () => this.#tunnels.delete(request.socket));
    const address = this.#socketAddresses.addressFor(route, request.headers["sec-websocket-protocol"]);
    const upstream = this.#track(connect(portOf(address), "127.0.0.1"));
    const connecting = setTimeout(() => upstream.destroy(), CONNECT_TIMEOUT_MS);
    upstream.once("connect", () => clearTimeout(connecting)).once("close", () => clearTimeout(connecting));
    const lines = Array.from(pairs(upstreamHeaders(request, route, [])), ([name, value]) => `${name}: ${value}`);
    upstream.write([`${request.method} ${request.url} HTTP/1.1`, ...lines, "", ""].join("\r\n"), "latin1");
    upstream.write(head);
    client.pipe(upstream).pipe(client);
    client.once("close", () => upstream.destroy());
    upstream.on("error", () => {}).once("close", () => client.destroySoon());
  }
}

/** What the client sent, less what only concerned its own connection, and what a page may not say of itself. */
function upstreamHeaders(
  { headers, rawHeaders }: IncomingMessage,
  { port, rewriteHost }: Route,
  dropped: readonly string[],
): string[] {
  const isKept = (name: string) =>
    !dropped.includes(name) && name !== "host" && name !== "forwarded" && !name.startsWith("x-forwarded-");
  const kept = Array.from(pairs(rawHeaders)).filter(([name]) => isKept(name.toLowerCase()));
  const asked = headers.host ?? "";
  const host = rewriteHost ? `localhost:${port}` : asked;
  const client = ["X-Forwarded-For", "127.0.0.1", "X-Forwarded-Host", asked, "X-Forwarded-Proto", "https"];
  return [...kept.flat(), "Host", host, ...client];
}

const portOf = (address: string): number => Number(address.slice(address.lastIndexOf(":") + 1));

function* pairs(raw: readonly string[]): Generator<[name: string, value: string]> {
  for (let index = 0; index < raw.length; index += 2) yield [raw[index]!, raw[index + 1]!];
}

/** The answer as soon as its head is there. Fails when that takes too long. */
async function answerOf(upstream: ClientRequest): Promise<IncomingMessage> {
  const giveUp = () => upstream.destroy(new Error("The app did not answer in time."));
  const connecting = setTimeout(giveUp, CONNECT_TIMEOUT_MS);
  const answering = setTimeout(giveUp, HEADERS_TIMEOUT_MS);
  upstream.once("socket", (socket) => socket.once("connect", () => clearTimeout(connecting)));
  try {
    return await new Promise((resolve, reject) => upstream.once("response", resolve).on("error", reject));
  } finally {
    clearTimeout(connecting);
    clearTimeout(answering);
  }
}

function takesBridge({ method, headers: asked }: IncomingMessage, { headers, statusCode }: IncomingMessage): boolean {
  const isPacked = (headers["content-encoding"] ?? "identity") !== "identity";
  // A part of a page is no page, be it cut off or fetched to be put into one.
  const isPart = (asked["sec-fetch-mode"] ?? "navigate") !== "navigate" || statusCode === 206;
  const isWhole = method !== "HEAD" && !isPart && ![204, 304].includes(statusCode!);
  const isHuge = Number(headers["content-length"]) > INJECTED_PAGE_MAX;
  // Its policies do not reach the browser.
  const { "content-security-policy": _, ...kept } = headers;
  return isWhole && !isPacked && !isHuge && shouldInjectPreviewBridge(kept);
}

async function send(answer: IncomingMessage, response: ServerResponse): Promise<void> {
  writeHead(answer, response, lengthOf(answer) === undefined ? ["content-length"] : []);
  await pipeline(answer, response);
}

/** Holds back only the page's head: the rest is shown as it comes. */
async function sendWithBridge(
  answer: IncomingMessage,
  response: ServerResponse,
  { parentOrigin }: BridgeAsset,
): Promise<void> {
  const head = new PageHead();
  let isWhole = true;
  for await (const chunk of answer.iterator({ destroyOnReturn: false })) {
    if (!head.add(chunk) && head.text.length < INJECTED_PAGE_MAX) continue;
    isWhole = false;
    break;
  }
  // As single bytes, so that a page of any encoding keeps its letters.
  const begun = isTwoByteText(answer, head.text) ? head.text : injectBridgeTag(head.text, parentOrigin);
  const length = lengthOf(answer);
  const added = length === undefined ? [] : ["Content-Length", String(length + begun.length - head.text.length)];
  writeHead(answer, response, ["content-length", "content-encoding"], added);
  response.write(begun, "latin1");
  if (isWhole) response.end();
  else await pipeline(answer, response);
}

/** What an app says of its length beside sending pieces does not count. */
function lengthOf({ headers }: IncomingMessage): number | undefined {
  const said = headers["content-length"];
  return said === undefined || headers["transfer-encoding"] !== undefined ? undefined : Number(said);
}

const isTwoByteText = ({ headers }: IncomingMessage, page: string): boolean =>
  /^(?:\xFE\xFF|\xFF\xFE)/.test(page) || /charset\s*=\s*"?utf-?16/i.test(headers["content-type"] ?? "");

function writeHead(
  { rawHeaders, statusCode, statusMessage }: IncomingMessage,
  response: ServerResponse,
  dropped: readonly string[],
  added: readonly string[] = [],
): void {
  const isKept = (name: string) => ![...HOP_BY_HOP, ...FRAME_POLICIES, ...dropped].includes(name);
  const kept = Array.from(pairs(rawHeaders))
    .filter(([name]) => isKept(name.toLowerCase()))
    .map(([name, value]) => [name, name.toLowerCase() === "set-cookie" ? framedCookie(value) : value]);
  response.writeHead(statusCode!, statusMessage, [...kept.flat(), ...SERVED, ...added]);
}

/** An answer that has begun can only break off. */
function fail(response: ServerResponse): void {
  if (response.headersSent) {
    response.destroy();
    return;
  }
  const headers = {
    "content-type": "text/html; charset=utf-8",
    "content-length": Buffer.byteLength(SANDBOX_ERROR_PAGE),
    connection: "close",
  };
  response.writeHead(502, headers).end(SANDBOX_ERROR_PAGE);
}
