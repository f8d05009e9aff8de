import type { CoordinatorOptions } from "./coordinator/services.ts";

/** What stands between a prompt and its engine: the providers, the thread's history and the payload. */
export type ModelServices = Pick<CoordinatorOptions, "beforeStart" | "gate" | "priorRuns" | "prepare">;
