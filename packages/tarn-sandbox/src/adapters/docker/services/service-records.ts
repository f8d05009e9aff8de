import { clampNote } from "../../../definition/plan/services-plan.ts";
import type { ContainerTarget } from "../runner.ts";

/** The workspace container whose network the services join. */
export type ServiceTarget = ContainerTarget & { workspaceId: string };

/** "with-sandbox" leaves out what the person stopped, and what ended by itself. */
export type ServiceStarts = "all" | "with-sandbox";

/** What Docker tells of a service's container. */
export type ServiceState = {
  name: string;
  exists: boolean;
  /** A container has its name, and is not this sandbox's. */
  foreign: boolean;
  running: boolean;
  exitCode: number | null;
  /** ISO times. */
  startedAt: string | null;
  finishedAt: string | null;
  /** The id of the container whose network it joined. */
  networkTarget: string | null;
  configHash: string | null;
  /** "unrunnable": its image has no shell to run the check with. */
  health: "healthy" | "unrunnable" | "starting" | "unhealthy" | null;
};

/** What a workspace's container tells of its services. */
export type SandboxState = {
  /** Those that the person stopped. */
  stopped: ReadonlySet<string>;
  /** The ports that something listens on. */
  listening: ReadonlySet<number>;
};

/** Says in a sentence for the person what Docker did not do for a service. */
export class ServiceContainerError extends Error {
  override readonly name = "ServiceContainerError";

  constructor(message: string) {
    super(clampNote(message));
  }
}
