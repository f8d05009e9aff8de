import type { CoordinatorOptions } from "./coordinator/services.ts";

/** What stands between a prompt and its engine: the providers, the thread's history and the payload. */
export type ModelServices = Pick<CoordinatorOptions, "beforeStart" | "gate" | "priorRuns" | "prepare">;

class DockerUnavailable extends Error {
  constructor() {
    super("Docker is not installed. Install Docker (or OrbStack), then check again.");
  }
}

const withoutDocker = () => Promise.reject(new DockerUnavailable());

/** Without containers a run in a copy ends when it needs its own. */
export const noSandbox = {
  ensureImage: withoutDocker,
  sandbox: { ensure: withoutDocker, resetProcesses: withoutDocker },
} satisfies Partial<CoordinatorOptions>;
