/** A unit is an app, an app's setup alone, or the setup of a repository. */
export type LaunchUnit = {
  name: string;
  /** Its folder in the container. */
  workdir: string;
  /** The folder of its repository; null for the root. */
  repoDir: string | null;
  /** Shell commands. The repository's setup comes before the unit's own, and both before the startup. */
  repoSetup: string[];
  setup: string[];
  startup: string[];
  port: number | null;
  /** Units that start together wait for each other's setups. */
  batch?: string;
  siblings?: string[];
  /** What its development server generated is dropped first. */
  resetDevArtifacts: boolean;
  /** Shell text that exports the environment. */
  envScript: string;
  repoEnvScript?: string;
};

/** One setup that runs now, and starts nothing. */
export type SetupStep = {
  kind: "repo" | "app";
  unit: string;
  repoDir?: string | null;
  workdir: string;
  commands: string[];
  envScript: string;
};

export type UnitState = {
  name: string;
  /** The container has heard of it. */
  known: boolean;
  /** Some process of its launch lives. */
  alive: boolean;
  /** In seconds. */
  startedAt: number | null;
  /** On request. */
  stopped: boolean;
  /** Of its startup commands that ended, in that order. */
  exitCodes: number[];
  phase: "setup" | "startup" | "done" | null;
  setupDone: boolean;
  /** On which its processes listen. */
  ports?: number[];
};

/** What a container tells of its units and of the ports that something listens on. */
export type AppsState = {
  apps: ReadonlyMap<string, UnitState>;
  listening: ReadonlyMap<number, { loopbackOnly: boolean }>;
  /** The ports of open connections with somebody outside the container. */
  connected?: ReadonlySet<number>;
  /** The repositories whose setup is done, "." being the root. */
  repoSetupsDone: ReadonlySet<string>;
};

/** What a new container is told of a unit that had ended in the one before. */
export type CarriedUnit = Pick<UnitState, "name" | "stopped" | "exitCodes" | "startedAt">;

/** Says in a sentence for the person what a container did not do. */
export class AppRunnerError extends Error {
  override readonly name = "AppRunnerError";
}
