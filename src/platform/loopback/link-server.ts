import type { IncomingMessage } from "node:http";
import type { Duplex } from "node:stream";
import { type WebSocket, WebSocketServer } from "ws";
import { z } from "zod";
import type { AppWindow, Port, Sender } from "../types.ts";
import { APP_HOST, APP_ORIGIN } from "./app-origin.ts";
import { type FromPage, LINK_PATH, LINK_PROTOCOL, type ToPage } from "./link-messages.ts";
import { PortLink } from "./ports.ts";
import { packMessage, unpackMessage } from "./wire-values.ts";

/** The largest message of a page: a file that the person attaches travels as one. */
const MAX_MESSAGE_BYTES = 512 * 1024 * 1024;

const fromPageSchema: z.ZodType<FromPage> = z.union([
  z.strictObject({ call: z.int(), channel: z.string(), request: z.unknown() }),
  z.strictObject({ port: z.int(), closed: z.literal(true) }),
]);

/** A document of a window, by the protocol's id of its load. */
export type PageDocument = { loaderId: string; url: string };

/** What the link needs of a window that has one. */
export type LinkedWindow = AppWindow & {
  /** The document in the main frame, as the browser knows it now. */
  readDocument(): Promise<PageDocument>;
  /** The same from what the browser told last. */
  readonly document: PageDocument | null;
  /** The document opened its link. */
  linked(link: WindowLink, document: PageDocument): void;
};

export type RequestHandler = (sender: Sender, request: unknown) => Promise<unknown>;

/** The sockets of the pages. A page gets one only with the secret that its window's own document was given. */
export class LinkServer {
  readonly #sockets = new WebSocketServer({
    noServer: true,
    maxPayload: MAX_MESSAGE_BYTES,
    handleProtocols: () => LINK_PROTOCOL,
  });
  readonly #windows = new Map<string, LinkedWindow>();
  readonly #handlers = new Map<string, RequestHandler>();

  handle(channel: string, handler: RequestHandler): void {
    this.#handlers.set(channel, handler);
  }

  /** Lets the page that holds the secret speak for the window, until the returned function is called. */
  admit(secret: string, window: LinkedWindow): () => void {
    this.#windows.set(secret, window);
    return () => this.#windows.delete(secret);
  }

  upgrade(request: IncomingMessage, socket: Duplex, head: Buffer): void {
    const window = this.#windowOf(request);
    if (!window) {
      // Whoever hung up meanwhile must not end the application with that.
      socket.on("error", () => {});
      socket.end("HTTP/1.1 403 Forbidden\r\nConnection: close\r\n\r\n");
      return;
    }
    this.#sockets.handleUpgrade(request, socket, head, (page) => {
      new WindowLink(page, window, this.#handlers);
    });
  }

  #windowOf({ url, headers }: IncomingMessage): LinkedWindow | undefined {
    if (url !== LINK_PATH || headers.host !== APP_HOST || headers.origin !== APP_ORIGIN) return undefined;
    const [protocol, secret] = (headers["sec-websocket-protocol"] ?? "").split(",").map((part) => part.trim());
    return protocol === LINK_PROTOCOL ? this.#windows.get(secret ?? "") : undefined;
  }
}

/** Main's end of the link to one document of a window. */
export class WindowLink {
  readonly #socket: WebSocket;
  readonly #window: LinkedWindow;
  readonly #handlers: ReadonlyMap<string, RequestHandler>;
  readonly #ports = new PortLink((traffic) => this.#send(traffic));

  constructor(socket: WebSocket, window: LinkedWindow, handlers: ReadonlyMap<string, RequestHandler>) {
    this.#socket = socket;
    this.#window = window;
    this.#handlers = handlers;
    socket.binaryType = "arraybuffer";
    // The secret reaches the main frame only; which document speaks is the browser's word, not the page's.
    const document = window.readDocument().catch(() => null);
    document.then((known) => {
      if (known) window.linked(this, known);
    });
    socket.on("message", async (data, isBinary) => {
      const message = readMessage(isBinary ? (data as ArrayBuffer) : String(data));
      const owner = await document;
      if (!message) socket.terminate();
      else if ("call" in message) this.#answer(message, owner);
      else this.#ports.receive(message);
    });
    socket.on("close", () => this.#ports.closeAll());
    socket.on("error", () => socket.terminate());
  }

  post(channel: string, data: unknown, ports: readonly Port[]): void {
    this.#ports.hand(ports, (numbers) => this.#send({ posted: channel, data, ports: numbers }));
    if (this.#socket.readyState !== this.#socket.OPEN) this.#ports.closeAll();
  }

  async #answer({ call, channel, request }: Extract<FromPage, { call: number }>, owner: PageDocument | null) {
    const document = this.#window.document;
    const mainFrame = owner !== null && owner.loaderId === document?.loaderId;
    const sender = { window: this.#window, mainFrame, url: (mainFrame ? document : owner)?.url ?? "" };
    try {
      const handler = this.#handlers.get(channel);
      if (!handler) throw new Error(`No handler registered for '${channel}'`);
      this.#send({ answer: call, value: await handler(sender, request) });
    } catch (error) {
      this.#send({ answer: call, failure: error instanceof Error ? error.message : String(error) });
    }
  }

  #send(message: ToPage): void {
    const packed = packMessage(message);
    if (this.#socket.readyState === this.#socket.OPEN) this.#socket.send(packed);
  }
}

/** Null for what no bridge script sends. */
function readMessage(data: string | ArrayBuffer): FromPage | null {
  try {
    return fromPageSchema.parse(unpackMessage(data));
  } catch {
    return null;
  }
}
