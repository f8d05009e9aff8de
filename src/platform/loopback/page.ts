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
type StreamPortListener = (announcement: unknown, port: PagePort | undefined) => void;

/** Opens the page's socket to main. Call it once, while no script of the page has run yet. */
export function pageLink(): PageLink {
  const socket = new WebSocket(`ws://${APP_HOST}${LINK_PATH}`, [LINK_PROTOCOL, tarnwickLinkSecret]);
  socket.binaryType = "arraybuffer";

  const calls = new Map<number, Call>();
  const listeners = new Map<string, StreamPortListener[]>();
  /** What is sent before the socket is open; null from then on. */
  let early: (() => void)[] | null = [];
  let lastCall = 0;
  let lost = false;

  const send = (message: FromPage) => {
    const packed = packMessage(message);
    if (early) early.push(() => socket.send(packed));
    else if (!lost) socket.send(packed);
  };
  const ports = new PortLink(send);

  const receive = (message: ToPage) => {
    if ("answer" in message) {
      const call = calls.get(message.answer);
      calls.delete(message.answer);
      if ("failure" in message) call?.reject(new Error(message.failure));
      else call?.resolve(message.value);
    } else if ("posted" in message) {
      const [port] = message.ports.map((number) => ports.take(number));
      for (const listener of listeners.get(message.posted) ?? []) listener(message.data, port);
    } else {
      ports.receive(message);
    }
  };

  socket.addEventListener("open", () => {
    const waiting = early ?? [];
    early = null;
    for (const run of waiting) run();
  });
  socket.addEventListener("message", (event) => receive(unpackMessage(event.data) as ToPage));
  socket.addEventListener("close", () => {
    lost = true;
    early = null;
    for (const call of calls.values()) call.reject(connectionLost());
    calls.clear();
    ports.closeAll();
  });

  return {
    async invoke(channel, request) {
      if (lost) throw connectionLost();
      // The desktop shell copies requests this way: a reactive object must fail here as it would there.
      const copy = structuredClone(request);
      const call = ++lastCall;
      send({ call, channel, request: copy });
      return new Promise((resolve, reject) => calls.set(call, { resolve, reject }));
    },
    onStreamPort(channel, listener) {
      listeners.set(channel, [...(listeners.get(channel) ?? []), listener]);
    },
    expose(name, api) {
      Object.defineProperty(globalThis, name, { value: Object.freeze({ ...api }), enumerable: true });
    },
  };
}

function connectionLost(): Error {
  return new Error("The connection to Tarnwick was lost.");
}
