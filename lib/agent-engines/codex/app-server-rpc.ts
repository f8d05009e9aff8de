import type { ChildProcess } from "node:child_process";
import type { Readable, Writable } from "node:stream";
import { WakeUp } from "#shared/wake-up.ts";
import { collectLines } from "../../desktop-agent/request-lines.ts";
import { type Fields, fieldsOf, parseFields, textOf } from "../loose-json.ts";

/** A running `codex app-server --stdio`. */
export type AppServerProcess = ChildProcess & { stdin: Writable; stdout: Readable };

/** A notification, or with an `id` a request that wants an answer. */
export type AppServerMessage = Fields & { id?: unknown; method?: unknown; params?: unknown };

/** An error that the App Server answered with. */
export class AppServerError extends Error {
  readonly code: number | undefined;
  constructor(message: string, code: number | undefined) {
    super(message);
    this.code = code;
  }
}

type Pending = { resolve: (result: unknown) => void; reject: (error: Error) => void };

/** Speaks with a Codex App Server in lines of JSON. It has no time limit of its own. */
export class CodexAppServerRpc {
  readonly #child: AppServerProcess;
  readonly #pending = new Map<number, Pending>();
  readonly #queue: AppServerMessage[] = [];
  readonly #news = new WakeUp();
  #lastId = 0;
  #closedBy: Error | null = null;

  constructor(child: AppServerProcess) {
    this.#child = child;
    child.stdout.on(
      "data",
      collectLines((line) => this.#take(line)),
    );
    child.stdin.on("error", () => {}); // Its close tells that it reads no more.
    child.on("error", (error) => this.#close(error));
    child.on("close", (code, signal) => {
      this.#close(new Error(`Codex App Server exited ${code ?? signal ?? "unknown"}`));
    });
  }

  /** Opens the connection for a conversation. Comes before everything else. */
  async open(): Promise<void> {
    await this.request("initialize", {
      clientInfo: { name: "tarnwick_desktop", title: "Tarn Local", version: "1.0.0" },
      // Without it a thread takes no tools of ours.
      capabilities: { experimentalApi: true },
    });
    this.notify("initialized", {});
  }

  /** What the server answers; fails with an `AppServerError`, or when the process ends first. */
  request(method: string, params: object): Promise<unknown> {
    if (this.#closedBy) return Promise.reject(this.#closedBy);
    const id = ++this.#lastId;
    return new Promise((resolve, reject) => {
      this.#pending.set(id, { resolve, reject });
      this.#write({ method, id, params });
    });
  }

  notify(method: string, params: object): void {
    this.#write({ method, params });
  }

  /** Answers a request of the server. */
  respond(id: unknown, result: object): void {
    this.#write({ id, result });
  }

  respondError(id: unknown, code: number, message: string): void {
    this.#write({ id, error: { code, message } });
  }

  /** The server's notifications and requests as they came, until it has ended and all were read. */
  async *messages(): AsyncGenerator<AppServerMessage, void> {
    while (true) {
      const message = this.#queue.shift();
      if (message) yield message;
      else if (this.#closedBy) return;
      else await this.#news.next;
    }
  }

  #write(message: object): void {
    if (!this.#closedBy && this.#child.stdin.writable) this.#child.stdin.write(`${JSON.stringify(message)}\n`);
  }

  #take(line: string): void {
    const message = parseFields(line);
    if (!message) return;
    if (typeof message["id"] !== "number" || message["method"] !== undefined) {
      this.#queue.push(message);
      this.#news.wake();
      return;
    }
    const asked = this.#pending.get(message["id"]);
    this.#pending.delete(message["id"]);
    if (message["error"] === undefined) asked?.resolve(message["result"]);
    else asked?.reject(errorOf(fieldsOf(message["error"])));
  }

  #close(error: Error): void {
    if (this.#closedBy) return;
    this.#closedBy = error;
    for (const { reject } of this.#pending.values()) reject(error);
    this.#pending.clear();
    this.#news.wake();
  }
}

function errorOf({ code, message }: Fields): AppServerError {
  const known = typeof code === "number" ? code : undefined;
  return new AppServerError(textOf(message) ?? `Codex App Server request failed (${known ?? "unknown"})`, known);
}
