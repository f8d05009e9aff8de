import type { AppsReport } from "#sandbox/sandboxes/run-hooks.ts";
import type { Run } from "../../storage/runs/run.ts";
import type { RunSandbox, RunTarget } from "./services.ts";
import type { SetupSteps } from "./setup-steps.ts";
import type { RunControl } from "./working-runs.ts";

/** A run that is being made ready. */
export type RunSetup = {
  run: Run;
  /** The run goes on after a question. */
  resume: boolean;
  control: RunControl;
  steps: SetupSteps;
  /** Notes how long the phase took that has just ended. */
  mark(phase: string): void;
};

/** Where a run works, once that is ready. */
export type ReadyPlace = {
  target: RunTarget;
  /** The folder on this machine in which the run changes files. */
  root: string;
  sandbox: RunSandbox | null;
  apps: AppsReport | null;
};
