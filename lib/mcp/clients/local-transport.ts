import type { ChildProcessByStdio } from "node:child_process";
import { spawn } from "node:child_process";
import { once } from "node:events";
import type { Readable, Writable } from "node:stream";
import { ReadBuffer, serializeMessage } from "@modelcontextprotocol/sdk/shared/stdio.js";
import type { Transport } from "@modelcontextprotocol/sdk/shared/transport.js";
import type { JSONRPCMessage } from "@modelcontextprotocol/sdk/types.js";
import { endGroup } from "#lib/runtime/end-group.ts";
import { endWithThisProcess } from "#lib/runtime/process-keeper.ts";
import type { LocalMcpServer } from "./server.ts";
import { MAX_RECEIVED, TooMuchReceived } from "./server.ts";

/** A server may write down what it has, once its input has ended. */
const END_MS = 2_000;

/** Speaks with a program on this computer over its standard input and output. It ends with all that it started. */
export class LocalTransport implements Transport {
  onclose?: () => void;
  onerror?: (error: Error) => void;
  onmessage?: (message: JSONRPCMessage) => void;
  readonly #server: LocalMcpServer;
  readonly #failed: (error: Error) => void;
  readonly #unread = new ReadBuffer({ maxBufferSize: MAX_RECEIVED });
  #received = 0;
  #child: ChildProcessByStdio<Writable, Readable, Readable | null> | null = null;

  /** `failed` hears that no answer can come any more. */
  constructor(server: LocalMcpServer, failed: (error: Error) => void) {
    this.#server = server;
    this.#failed = failed;
  }

  async start(): Promise<void> {
    const { command, cwd, environment, hear } = this.#server;
    const [program, ...args] = command;
    if (!program) throw new Error("local MCP server has empty command");
    const child = spawn(program, args, {
      cwd,
      env: environment,
      // Its messages for developers may hold what is secret: they are for the person's own eyes, or nobody's.
      stdio: ["pipe", "pipe", hear ? "pipe" : "ignore"],
      // The leader of a group of its own: the server itself is often started by another program.
      detached: true,
    }) as ChildProcessByStdio<Writable, Readable, Readable | null>;
    this.#child = child;
    child.stderr?.on("error", () => {}).on("data", (piece: Buffer) => hear?.(piece.toString()));
    for (const pipe of [child.stdin, child.stdout]) pipe.on("error", () => {});
    child.stdout.on("data", (piece: Buffer) => this.#take(piece));
    await once(child, "spawn").catch((error) => {
      throw error.code === "ENOENT" ? new Error(`${program} is not installed on this computer.`) : error;
    });
    child.on("error", () => {});
    const { pid } = child;
    const release = endWithThisProcess(pid!);
    child.once("exit", () => {
      endGroup(pid!);
      release();
    });
    child.once("close", () => {
      this.#failed(new Error("The server ended before it answered."));
      this.onclose?.();
    });
  }

  async send(message: JSONRPCMessage): Promise<void> {
    this.#child?.stdin.write(serializeMessage(message));
  }

  /** Gives the server a moment to end by itself, for which nobody waits. */
  async close(): Promise<void> {
    const child = this.#child;
    if (!child?.pid || child.exitCode !== null || child.signalCode !== null) return;
    child.stdin.end();
    const { pid } = child;
    const late = setTimeout(() => endGroup(pid), END_MS).unref();
    child.once("exit", () => clearTimeout(late));
  }

  #take(piece: Buffer): void {
    this.#received += piece.length;
    if (this.#received > MAX_RECEIVED) {
      this.#failed(new TooMuchReceived());
      endGroup(this.#child!.pid!);
      return;
    }
    this.#unread.append(piece);
    for (;;) {
      try {
        const message = this.#unread.readMessage();
        if (!message) return;
        // It may go on for many calls.
        this.#received = 0;
        this.onmessage?.(message);
      } catch {
        // Some servers also write for people there.
      }
    }
  }
}
