import { randomUUID } from "node:crypto";
import { join } from "node:path";
import type { ControllerOperation } from "#ipc/controller-operations.ts";
import type { Acceptance } from "#ipc/envelope.ts";
import type { StreamMessage, StreamSpec } from "#ipc/streams.ts";
import { workerReply } from "#ipc/worker-messages.ts";
import type { Port } from "#platform/types.ts";
import { ControllerProcess } from "../../src/platform/loopback/controller-process.ts";
import { createChannel } from "../../src/platform/loopback/ports.ts";

/** The application's own program. */
export const APPLICATION_CONTROLLER = join(import.meta.dirname, "../../src/controller/main.ts");
/** The same without a run side, which would take up every run that a test only wants to be there. */
export const CONTROLLER_ENTRY = join(import.meta.dirname, "state-controller.ts");

/** What the controller posts; each kind of message has fields of its own. */
export type ControllerMessage = { [field: string]: unknown };

/** A failed request, as main hears of it. */
export class ControllerFailure extends Error {
  readonly acceptance: Acceptance | undefined;

  constructor(message: string, acceptance: Acceptance | undefined) {
    super(message);
    this.acceptance = acceptance;
  }
}

/** A real controller process, run from source, and main's end of the link to it. */
export class RunningController implements AsyncDisposable {
  readonly #process: ControllerProcess;
  readonly #messages: ControllerMessage[] = [];
  readonly #ended = Promise.withResolvers<number | null>();
  #hasEnded = false;
  #news = Promise.withResolvers<void>();
  #nextId = 0;

  constructor(dataDir: string, env: NodeJS.ProcessEnv, entry = CONTROLLER_ENTRY, args: readonly string[] = []) {
    this.#process = new ControllerProcess({
      entry,
      args: [dataDir, ...args],
      env: { ...process.env, ...env },
      name: "Tarnwick test controller",
    });
    this.#process.onMessage((message) => {
      this.#messages.push(message as ControllerMessage);
      this.#wake();
    });
    this.#process.onExit((code) => {
      this.#hasEnded = true;
      this.#ended.resolve(code);
      this.#wake();
    });
  }

  get pid(): number {
    return this.#process.pid!;
  }

  /** The exit code, once the process has ended; null when a signal ended it. */
  get ended(): Promise<number | null> {
    return this.#ended.promise;
  }

  #wake(): void {
    this.#news.resolve();
    this.#news = Promise.withResolvers();
  }

  /** Posts a message as it stands. */
  send(message: unknown, ports: Port[] = []): void {
    this.#process.post(message, ports);
  }

  /** Takes the oldest message that fits, or waits for one. */
  async next(fits: (message: ControllerMessage) => boolean = () => true): Promise<ControllerMessage> {
    for (;;) {
      const index = this.#messages.findIndex(fits);
      if (index >= 0) return this.#messages.splice(index, 1)[0]!;
      if (this.#hasEnded) throw new Error("The controller process has ended.");
      await this.#news.promise;
    }
  }

  /** Runs one operation and gives its value; a failure is thrown as a `ControllerFailure`. */
  request<Value = unknown>(operation: ControllerOperation, input?: unknown): Promise<Value> {
    return this.#ask({ type: "operation", operation, input });
  }

  /** Follows a stream, as a window does. The messages come into the list that this gives. */
  follow(spec: StreamSpec): StreamMessage[] {
    const messages: StreamMessage[] = [];
    const [window, controller] = createChannel();
    window.onMessage((message) => messages.push(message as StreamMessage));
    window.start();
    this.send({ stream: { streamId: randomUUID(), spec } }, [controller]);
    return messages;
  }

  /** Closes the controller and gives the names of what failed in it. The process stays until it is killed. */
  async close(): Promise<string[]> {
    const { failures } = await this.#ask<{ failures: string[] }>({ type: "close" });
    return failures;
  }

  async #ask<Value>(request: object): Promise<Value> {
    const id = this.#nextId++;
    this.send({ id, request });
    const { reply } = workerReply.parse(await this.next((message) => message.id === id));
    if (!reply.ok) throw new ControllerFailure(reply.error, reply.acceptance);
    return reply.value as Value;
  }

  async kill(): Promise<void> {
    this.#process.kill();
    await this.ended;
  }

  [Symbol.asyncDispose](): Promise<void> {
    return this.kill();
  }
}

/** Starts a controller and waits until it takes requests. `await using` ends it with its block. */
export async function startController(
  dataDir: string,
  env: NodeJS.ProcessEnv = {},
  entry?: string,
): Promise<RunningController> {
  const controller = new RunningController(dataDir, env, entry);
  await controller.next((message) => message.ready === true);
  return controller;
}
