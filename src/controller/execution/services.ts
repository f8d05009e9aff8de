import type { Log } from "#lib/log.ts";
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
> & { log: Log };
