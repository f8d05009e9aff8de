import type { Duplex } from "node:stream";
import type { TerminalItem } from "#ipc/streams.ts";
import { WakeUp } from "#shared/wake-up.ts";

/** Of bytes in one item, which grow by a third on their way. */
const CHUNK_BYTES = 48 * 1024;

export type TerminalLimits = {
  /** Of output that waits here, and of input that Docker has not taken. */
  bufferBytes: number;
  /** Of output that the window has not shown yet. */
  flowBytes: number;
};

type TerminalSessionOptions = {
  threadId: string;
  connection: Duplex;
  /** What came together with the connection. */
  head: Buffer;
  limits: TerminalLimits;
  /** The code with which the shell ended, null when nobody knows. */
  exitCode(): Promise<number | null>;
};

/** One shell's connection, with as much of its output as the window has yet to take. */
export class TerminalSession {
  readonly threadId: string;
  readonly #options: TerminalSessionOptions;
  readonly #news = new WakeUp();
  #output: Buffer[] = [];
  #queued = 0;
  #sent = 0;
  #acknowledged = 0;
  #paused = false;
  #ended = false;
  #closed = false;

  constructor(options: TerminalSessionOptions) {
    const { connection, head, threadId } = options;
    this.#options = options;
    this.threadId = threadId;
    if (head.length > 0) this.#receive(head);
    connection.on("data", (chunk: Buffer) => this.#receive(chunk));
    connection.on("error", () => {}); // Its close follows.
    connection.on("close", () => this.#end());
  }

  get ended(): boolean {
    return this.#ended;
  }

  #receive(chunk: Buffer): void {
    if (this.#closed) return;
    this.#output.push(chunk);
    this.#queued += chunk.length;
    if (!this.#paused && this.#queued >= this.#options.limits.bufferBytes) {
      this.#paused = true;
      this.#options.connection.pause();
    }
    this.#news.wake();
  }

  #end(): void {
    this.#ended = true;
    this.#news.wake();
  }

  /** The output for its one reader, and in the end the shell's exit. */
  async *read(signal: AbortSignal): AsyncGenerator<TerminalItem, void, undefined> {
    while (!signal.aborted) {
      const news = this.#news.next;
      const mayGo = this.#sent - this.#acknowledged < this.#options.limits.flowBytes;
      if (this.#queued > 0 && mayGo) yield { type: "data", data: this.#take().toString("base64") };
      else if (this.#queued === 0 && this.#ended) {
        yield { type: "exit", code: this.#closed ? null : await this.#options.exitCode() };
        return;
      } else await news;
    }
  }

  #take(): Buffer {
    const { connection, limits } = this.#options;
    let size = 0;
    let count = 0;
    for (const { length } of this.#output) {
      if (count > 0 && size + length > CHUNK_BYTES) break;
      size += length;
      count += 1;
    }
    const taken = Buffer.concat(this.#output.splice(0, count));
    this.#queued -= size;
    this.#sent += size;
    if (this.#paused && !this.#closed && this.#queued < limits.bufferBytes / 2) {
      this.#paused = false;
      connection.resume();
    }
    return taken;
  }

  /** The window has shown this much more. */
  acknowledge(bytes: number): void {
    this.#acknowledged = Math.min(this.#sent, this.#acknowledged + bytes);
    this.#news.wake();
  }

  /** Passes typed text on; false when the shell does not take what came before it. */
  write(text: string): boolean {
    const { connection, limits } = this.#options;
    const bytes = Buffer.from(text, "utf8");
    if (connection.writableLength + bytes.length > limits.bufferBytes) return false;
    connection.write(bytes);
    return true;
  }

  close(): void {
    this.#closed = true;
    this.#output = [];
    this.#queued = 0;
    this.#options.connection.destroy();
    this.#end();
  }
}
