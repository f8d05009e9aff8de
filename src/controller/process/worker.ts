import { z } from "zod";
import type { ControllerOperation } from "#ipc/controller-operations.ts";
import { CONTROLLER_QUIT_MS } from "#ipc/quit-budget.ts";
import { streamOpenMessage } from "#ipc/streams.ts";
import type { ControllerReply, WorkerMessage } from "#ipc/worker-messages.ts";
import { workerMessage } from "#ipc/worker-messages.ts";
import type { ParentChannel, Port } from "#platform/types.ts";
import { inTime } from "#shared/waiting.ts";
import type { HostChannel } from "../base/host-channel.ts";
import { createHostChannel } from "../base/host-channel.ts";
import { logToStandardError } from "../base/log.ts";
import { sentenceOf } from "../base/sentence-of.ts";
import type { Execution } from "../execution/execution.ts";
import type { ControllerOptions } from "../facade/controller.ts";
import { Controller } from "../facade/controller.ts";
import { failureReply } from "../operations/failure-reply.ts";
import { run } from "../operations/run.ts";
import { keepUpMcp } from "./mcp-upkeep.ts";

/** Builds and starts the run side, or fails by throwing. */
export type StartExecution = (controller: Controller, host: Pick<HostChannel, "showNotification">) => Execution;

export type WorkerOptions = ControllerOptions & {
  /** Without it the controller serves everything but runs. */
  startExecution?: StartExecution;
};

/** Opens the controller on the data directory and serves main from then on. */
export async function startWorker(
  channel: ParentChannel,
  dataDir: string,
  { startExecution, log = logToStandardError, ...options }: WorkerOptions = {},
): Promise<Controller> {
  const { showNotification, handle, close, ...keychain } = createHostChannel(channel);
  // No answer of the keychain arrives before the message handler below, so opening must not wait for one.
  const controller = await Controller.open(dataDir, {
    startupProgress: (startup) => channel.post({ startup }),
    ...keychain,
    log,
    ...options,
  });
  controller.registerCloser("host-requests", async () => {
    // Main has to seal what is being renewed.
    await inTime(controller.mcp.close(), CONTROLLER_QUIT_MS, () => {});
    close();
  });
  keepUpMcp(controller, log);

  let execution: Execution | null = null;
  try {
    execution = startExecution?.(controller, { showNotification }) ?? null;
  } catch (error) {
    log("Local execution failed to start; runs are unavailable.", error);
  }

  const loop = new MessageLoop({ channel, takeHostReply: handle, controller, execution });
  channel.onMessage((message, ports) => loop.take(message, ports));
  channel.post({ ready: true });
  return controller;
}

type MessageLoopOptions = {
  channel: ParentChannel;
  takeHostReply: HostChannel["handle"];
  controller: Controller;
  execution: Execution | null;
};

/** It only measures, for up to some minutes, and holds up nothing. */
const MEASURING: ControllerOperation = "storageUsage";

/** Answers main's messages in the order in which their work ends. */
class MessageLoop {
  readonly #options: MessageLoopOptions;
  readonly #logsTiming = process.env["TARN_LOCAL_TIMING"] === "1";
  #closed = false;
  #inFlight = 0;

  constructor(options: MessageLoopOptions) {
    this.#options = options;
  }

  take(message: unknown, ports: Port[]): void {
    const { takeHostReply, execution } = this.#options;
    if (serveStreamMessage(this.#closed ? null : execution, message, ports)) return;
    if (takeHostReply(message)) return;
    const { data } = workerMessage.safeParse(message);
    if (data) {
      void this.#answer(data);
      return;
    }
    const id = readableId.safeParse(message).data?.id;
    if (id !== undefined) this.#post(id, { ok: false, error: "Invalid local controller request." });
  }

  async #answer({ id, request }: WorkerMessage): Promise<void> {
    if (request.type === "close") return this.#post(id, await this.#close());
    const { operation, input } = request;
    if (operation === "maintenanceShutdown") return this.#post(id, await this.#shutDownForMaintenance());
    if (this.#closed) return this.#post(id, { ok: false, error: "The local controller is closed." });
    const reply = await this.#run(operation, input);
    try {
      this.#post(id, reply);
    } catch {
      // Main waits for a mutation without limit, so it must hear of a result that the channel cannot carry.
      this.#post(id, failureReply(operation, new Error("The local controller could not send its answer.")));
    }
  }

  #post(id: number, reply: ControllerReply): void {
    this.#options.channel.post({ id, reply });
  }

  async #run(operation: ControllerOperation, input: unknown): Promise<ControllerReply> {
    const { controller, execution } = this.#options;
    const start = Date.now();
    const counts = operation === MEASURING ? 0 : 1;
    this.#inFlight += counts;
    try {
      return { ok: true, value: await run(controller, operation, input, execution) };
    } catch (error) {
      return failureReply(operation, error);
    } finally {
      this.#inFlight -= counts;
      if (this.#logsTiming) process.stderr.write(`[op] ${operation} t=${start} ${Date.now() - start}ms\n`);
    }
  }

  async #close(): Promise<ControllerReply> {
    const { failures } = await this.#options.controller.close();
    this.#closed = true;
    return { ok: true, value: { failures: failures.map(({ name }) => name) } };
  }

  /** Closes everything so that main can copy or replace the app data, or refuses and goes on serving. */
  async #shutDownForMaintenance(): Promise<ControllerReply> {
    const { controller, execution } = this.#options;
    try {
      // Nothing waits between these checks and the closed mark, so no work can begin in between.
      if (this.#closed || this.#inFlight > 0) {
        throw new Error("Wait for current operations to finish before backing up or restoring app data.");
      }
      controller.assertMaintenanceIdle();
      const assertWritersStopped = execution?.prepareBackupShutdown();
      this.#closed = true;

      const { failures } = await controller.close();
      if (failures.length > 0) {
        throw new Error(
          "App data was not copied or replaced because shutdown did not complete. Restart Tarn Local and try again.",
        );
      }
      await assertWritersStopped?.();
      return { ok: true, value: null };
    } catch (error) {
      return {
        ok: false,
        error: sentenceOf(error, "Backup shutdown failed."),
        acceptance: this.#closed ? "unknown" : "rejected",
      };
    }
  }
}

/** An invalid message is answered when it can be. */
const readableId = z.object({ id: z.int().min(0) });

/** Serves a window's stream on the port that main handed over. False when the message is something else. */
function serveStreamMessage(execution: Execution | null, message: unknown, ports: readonly Port[]): boolean {
  if (typeof message !== "object" || message === null || !("stream" in message)) return false;
  const [port] = ports;
  if (!port) return true;
  port.start();
  const request = streamOpenMessage.safeParse(message).data;
  if (execution && request) {
    execution.openStream(port, request.stream.spec);
    return true;
  }
  try {
    port.post({
      type: "error",
      kind: "invalid",
      message: execution ? "Invalid stream request." : "Live streams are not available in this controller.",
    });
    port.close();
  } catch {
    // The window is gone.
  }
  return true;
}
