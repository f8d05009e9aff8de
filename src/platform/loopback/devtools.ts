import type { Readable, Writable } from "node:stream";
import type { ProtocolMapping } from "devtools-protocol/types/protocol-mapping.js";
import { Emitter } from "#shared/emitter.ts";

type Commands = ProtocolMapping.Commands;
export type Events = { [Name in keyof ProtocolMapping.Events]: ProtocolMapping.Events[Name][0] };
type EventName = keyof Events;
type Message = {
  id?: number;
  result?: unknown;
  error?: { message: string };
  method?: string;
  params?: unknown;
  sessionId?: string;
};

type Call = {
  method: string;
  sessionId: string | undefined;
  resolve(value: unknown): void;
  reject(error: Error): void;
};

/** The end of every message on the pipe. */
const END = 0;

/** The browser's own protocol over a pipe that nobody else can reach. */
export class DevTools {
  readonly #output: Writable;
  readonly #sessions = new Map<string | undefined, DevToolsSession>();
  readonly #calls = new Map<number, Call>();
  #lastCall = 0;
  #closed = false;
  /** The session of the browser itself. */
  readonly browser = this.session(undefined);

  constructor({ input, output }: { input: Readable; output: Writable }) {
    this.#output = output;
    // Chromium's end tells that the pipe broke; its process is watched for that.
    output.on("error", () => {});
    input.on("error", () => {});
    let pieces: Buffer[] = [];
    input.on("data", (chunk: Buffer) => {
      let start = 0;
      for (let end = chunk.indexOf(END); end >= 0; end = chunk.indexOf(END, start)) {
        pieces.push(chunk.subarray(start, end));
        const text = Buffer.concat(pieces).toString("utf8");
        pieces = [];
        start = end + 1;
        this.#receive(JSON.parse(text) as Message);
      }
      if (start < chunk.length) pieces.push(chunk.subarray(start));
    });
  }

  session(id: string | undefined): DevToolsSession {
    const known = this.#sessions.get(id);
    if (known) return known;
    const session = new DevToolsSession(this, (method, params) => this.#send(method, params, id));
    this.#sessions.set(id, session);
    return session;
  }

  /** Fails what is still asked, and everything asked from now on. */
  close(): void {
    this.#closed = true;
    this.#fail(() => true);
  }

  #send(method: string, params: unknown, sessionId: string | undefined): Promise<unknown> {
    if (this.#closed) return Promise.reject(new BrowserGone(method));
    const id = ++this.#lastCall;
    this.#output.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
    return new Promise((resolve, reject) => this.#calls.set(id, { method, sessionId, resolve, reject }));
  }

  #receive(message: Message): void {
    if (message.id !== undefined) {
      const call = this.#calls.get(message.id);
      this.#calls.delete(message.id);
      if (message.error) call?.reject(new Error(`${call.method}: ${message.error.message}`));
      else call?.resolve(message.result);
      return;
    }
    if (message.method) this.#sessions.get(message.sessionId)?.emit(message.method as EventName, message.params);
    if (message.method === "Target.detachedFromTarget") {
      // Chromium leaves open what a page was asked when it closed.
      const { sessionId } = message.params as Events["Target.detachedFromTarget"];
      this.#sessions.delete(sessionId);
      this.#fail((call) => call.sessionId === sessionId);
    }
  }

  #fail(which: (call: Call) => boolean): void {
    for (const [id, call] of this.#calls) {
      if (!which(call)) continue;
      this.#calls.delete(id);
      call.reject(new BrowserGone(call.method));
    }
  }
}

/** Chromium ended, or closed the page that was asked. */
export class BrowserGone extends Error {
  constructor(method: string) {
    super(`${method}: the page or its browser is gone.`);
  }
}

/** The protocol with one page, or with the browser. */
export class DevToolsSession {
  readonly devTools: DevTools;
  readonly #send: (method: string, params: unknown) => Promise<unknown>;
  readonly #events = new Map<EventName, Emitter<[never]>>();

  constructor(devTools: DevTools, send: (method: string, params: unknown) => Promise<unknown>) {
    this.devTools = devTools;
    this.#send = send;
  }

  send<Method extends keyof Commands>(
    method: Method,
    params?: Commands[Method]["paramsType"][0],
  ): Promise<Commands[Method]["returnType"]> {
    return this.#send(method, params ?? {}) as Promise<Commands[Method]["returnType"]>;
  }

  on<Name extends EventName>(name: Name, listener: (event: Events[Name]) => void): void {
    const told = this.#events.get(name) ?? new Emitter<[never]>();
    this.#events.set(name, told);
    told.on(listener as (event: never) => void);
  }

  emit(name: EventName, event: unknown): void {
    this.#events.get(name)?.tell(event as never);
  }
}
