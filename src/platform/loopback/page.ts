import { Emitter } from "#shared/emitter.ts";
import type { PageLink, PagePort } from "../page.ts";
import { APP_HOST } from "./app-origin.ts";
import { type FromPage, LINK_PATH, LINK_PROTOCOL, type ToPage } from "./link-messages.ts";
import { PortLink } from "./ports.ts";
import { packMessage, unpackMessage } from "./wire-values.ts";

/**
 * The secret of this page's window. Main wraps the bridge script in a function with this parameter, so that it is never
 * a global of the page.
 */
declare const tarnwickLinkSecret: string;

type Call = { resolve(value: unknown): void; reject(error: Error): void };

const RECONNECT_MS = 500;

/** Opens the page's socket to main. Call it once, while no script of the page has run yet. */
export function pageLink(): PageLink {
  const calls = new Map<number, Call>();
  const posted = new Map<string, Emitter<[announcement: unknown, port: PagePort | undefined]>>();
  let lastCall = 0;
  let socket: WebSocket;
  /** What waits for the socket to open; null while it is open. */
  let waiting: ReturnType<typeof packMessage>[] | null = [];

  const send = (message: FromPage) => {
    const packed = packMessage(message);
    if (waiting) waiting.push(packed);
    else socket.send(packed);
  };
  const ports = new PortLink((traffic) => {
    if ("closed" in traffic) send(traffic);
  });

  const receive = (message: ToPage) => {
    if ("answer" in message) {
      const call = calls.get(message.answer);
      calls.delete(message.answer);
      if ("failure" in message) call?.reject(new Error(message.failure));
      else call?.resolve(message.value);
    } else if ("posted" in message) {
      const [port] = message.ports.map((number) => ports.take(number));
      posted.get(message.posted)?.tell(message.data, port);
    } else {
      ports.receive(message);
    }
  };

  const connect = () => {
    socket = new WebSocket(`ws://${APP_HOST}${LINK_PATH}`, [LINK_PROTOCOL, tarnwickLinkSecret]);
    socket.binaryType = "arraybuffer";
    socket.addEventListener("open", () => {
      const held = waiting ?? [];
      waiting = null;
      for (const packed of held) socket.send(packed);
    });
    socket.addEventListener("message", (event) => receive(unpackMessage(event.data) as ToPage));
    // Chromium's network side may end without its pages.
    socket.addEventListener("close", () => {
      waiting = [];
      for (const call of calls.values()) call.reject(new Error("The connection to Tarnwick was lost."));
      calls.clear();
      ports.closeAll();
      setTimeout(connect, RECONNECT_MS);
    });
  };
  connect();

  return {
    async invoke(channel, request) {
      // The desktop shell copies requests this way: a reactive object must fail here as it would there.
      const copy = structuredClone(request);
      const call = ++lastCall;
      send({ call, channel, request: copy });
      return new Promise((resolve, reject) => calls.set(call, { resolve, reject }));
    },
    onStreamPort(channel, listener) {
      const announcements = posted.get(channel) ?? new Emitter();
      posted.set(channel, announcements);
      announcements.on(listener);
    },
    expose(name, api) {
      Object.defineProperty(globalThis, name, { value: Object.freeze({ ...api }), enumerable: true });
    },
  };
}
