import type { StreamSpec } from "#ipc/streams.ts";
import type { Port } from "#platform/types.ts";
import type { Controller } from "../controller.ts";
import type { HostChannel } from "../host-channel.ts";

/** The run side, as the message loop and the operations know it. */
export interface Execution {
  /** Serves the stream until the port closes or nothing more can come. What fails in it is told on the port. */
  openStream(port: Port, spec: StreamSpec): void;
  /**
   * Refuses while anything runs or waits. Otherwise it makes ready to quit and gives a check for after the close,
   * which fails when a sandbox may still write to the app data.
   */
  prepareBackupShutdown(): () => Promise<void>;
  /** Stops a run of any kind; one that has ended stays as it is. A working one may end only a while after. */
  cancelRun(runId: string): Promise<{ ok: boolean }>;
  /** "update" leaves engines and containers up for the controller that comes next; "quit" stops them. */
  setCloseMode(mode: "quit" | "update"): void;
}

/** Builds and starts the run side. It registers its closers and listeners with the controller, and fails by throwing. */
export type StartExecution = (controller: Controller, host: Pick<HostChannel, "showNotification">) => Execution;
