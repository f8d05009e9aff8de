import {
  createServer,
  type IncomingHttpHeaders,
  type IncomingMessage,
  type OutgoingHttpHeaders,
  type ServerResponse,
} from "node:http";
import type { AddressInfo } from "node:net";
import { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import type { ReadableStream } from "node:stream/web";
import { APP_HOST, APP_ORIGIN, type AppAddresses } from "./app-origin.ts";
import { BROWSER_HEADER } from "./browser.ts";
import type { LinkServer } from "./link-server.ts";

/** Documents that the application shows in a sandbox have no origin of their own. */
const NO_ORIGIN = "null";

export type SchemeHandler = (request: Request) => Promise<Response>;

/**
 * Serves the application's own scheme to Chromium. Pages of other browsers cannot name the host without its port, which
 * ours alone maps, and other programs do not know the browser's secret: neither gets more than a refusal.
 */
export class AppServer {
  readonly #addresses: AppAddresses;
  readonly #browserSecret: () => string;
  readonly #icon: () => Promise<Response>;
  readonly #server = createServer((request, response) => void this.#serve(request, response));
  #handler: SchemeHandler | null = null;

  constructor(options: {
    addresses: AppAddresses;
    browserSecret(): string;
    links: LinkServer;
    /** The picture of the application that Chromium shows with its windows. */
    icon(): Promise<Response>;
  }) {
    this.#addresses = options.addresses;
    this.#browserSecret = options.browserSecret;
    this.#icon = options.icon;
    this.#server.on("upgrade", (request, socket, head) => options.links.upgrade(request, socket, head));
  }

  /** Answers the port. */
  async listen(): Promise<number> {
    await new Promise<void>((resolve, reject) => {
      this.#server.once("error", reject);
      this.#server.listen(0, "127.0.0.1", resolve);
    });
    return (this.#server.address() as AddressInfo).port;
  }

  close(): void {
    this.#server.close();
    this.#server.closeAllConnections();
  }

  serve(handler: SchemeHandler): void {
    this.#handler = handler;
  }

  async #serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { headers, url = "" } = request;
    const ownPage = [null, NO_ORIGIN, APP_ORIGIN].includes(originOf(headers));
    const isBrowser = headers.host === APP_HOST && headers[BROWSER_HEADER] === this.#browserSecret();
    // A service worker, once there, would stand between the application and its pages for good.
    const trusted = isBrowser && ownPage && headers["service-worker"] === undefined;
    if (!trusted || !url.startsWith("/") || !this.#handler) {
      response.writeHead(trusted ? 404 : 403).end();
      return;
    }
    try {
      // Chromium asks for this by itself, not a page.
      const answer = await (url === "/favicon.ico" ? this.#icon() : this.#handler(this.#toRequest(request, response)));
      await this.#send(answer, response);
    } catch (error) {
      // A page that left in the middle wants no answer.
      if (response.destroyed) return;
      console.error("A page's request failed.", error);
      if (response.headersSent) response.destroy();
      else response.writeHead(500).end();
    }
  }

  #toRequest(request: IncomingMessage, response: ServerResponse): Request {
    const { method = "GET", url = "/" } = request;
    const headers = new Headers();
    for (const [name, value] of Object.entries(request.headers)) {
      if (value !== undefined && name !== BROWSER_HEADER) headers.set(name, String(value));
    }
    const origin = originOf(request.headers);
    if (origin === null) headers.delete("origin");
    else headers.set("origin", this.#addresses.fromPage(origin));
    const left = new AbortController();
    response.once("close", () => left.abort());
    const init: RequestInit = { method, headers, signal: left.signal };
    if (method !== "GET" && method !== "HEAD") {
      init.body = Readable.toWeb(request) as unknown as ReadableStream;
      init.duplex = "half";
    }
    return new Request(this.#addresses.fromPage(APP_ORIGIN + url), init);
  }

  async #send(answer: Response, response: ServerResponse): Promise<void> {
    const headers: OutgoingHttpHeaders = Object.fromEntries(answer.headers);
    const policy = answer.headers.get("content-security-policy");
    if (policy) headers["content-security-policy"] = this.#addresses.textToPage(policy);
    // The part of a document that a range asks for is passed on as it is, so that its length holds.
    const isPage = answer.headers.get("content-type")?.startsWith("text/html") && answer.status !== 206;
    if (answer.body && isPage) {
      const page = Buffer.from(this.#addresses.textToPage(await answer.text()));
      response.writeHead(answer.status, { ...headers, "content-length": page.byteLength }).end(page);
      return;
    }
    response.writeHead(answer.status, headers);
    if (answer.body) await pipeline(Readable.fromWeb(answer.body as ReadableStream), response);
    else response.end();
  }
}

/**
 * Where the page that asks comes from; null when Chromium asks by itself. It names the origin for some requests only, and
 * for each whether the page is of the same one. Of the others nobody can tell more.
 */
function originOf({ origin, "sec-fetch-site": site }: IncomingHttpHeaders): string | null {
  if (origin !== undefined) return origin;
  if (site === "same-origin") return APP_ORIGIN;
  return site === "none" ? null : NO_ORIGIN;
}
