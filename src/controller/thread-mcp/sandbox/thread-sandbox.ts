import type { EnvironmentStatus } from "#ipc/environment.ts";
import type { SandboxEngine } from "#sandbox/sandboxes/engine.ts";

export type ReadyStatus = Extract<EnvironmentStatus, { state: "ready" }>;

/** What runs see and steer of their thread's sandbox, which has the thread's id. */
export type ThreadSandbox = Pick<
  SandboxEngine,
  | "load"
  | "status"
  | "read"
  | "requestStart"
  | "start"
  | "stop"
  | "restart"
  | "controlService"
  | "rerunSetup"
  | "setupTarget"
  | "restartSandbox"
  | "rebuildSandbox"
  | "rebuildStatus"
  | "sourceRevision"
>;
