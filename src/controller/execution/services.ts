import type { Log } from "#lib/log.ts";
import type { AppsReport } from "#sandbox/sandboxes/run-hooks.ts";
import type { CoordinatorOptions } from "./coordinator/services.ts";

/** What stands between a prompt and its engine: the providers, the thread's history and the payload. */
export type ModelServices = Pick<CoordinatorOptions, "beforeStart" | "gate" | "priorRuns" | "prepare">;

/** What whoever drives engines needs: the thread's own runs, and the turns that the application starts by itself. */
export type EngineServices = Required<
  Pick<
    CoordinatorOptions,
    | "activity"
    | "beforeStart"
    | "bus"
    | "database"
    | "engine"
    | "engineEnvironment"
    | "externalizeMedia"
    | "installationId"
    | "pricedEvent"
    | "recordCredential"
    | "recordUsage"
    | "removeSessions"
    | "runs"
    | "workQueue"
  >
> & {
  /** How the apps of a thread's sandbox stand; null where there are none. It starts none, and never fails. */
  appsOf(threadId: string): Promise<AppsReport | null>;
  log: Log;
};
