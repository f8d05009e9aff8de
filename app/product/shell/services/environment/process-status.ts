import type { EnvironmentService } from "#ipc/environment.ts";
import { statusTones, type Tone } from "#kit/tones.ts";

export type ProcessStatus = EnvironmentService["status"];

const tones: Record<ProcessStatus, Tone> = {
  starting: "active",
  up: "success",
  unhealthy: "attention",
  error: "danger",
  exited: "neutral",
  stopped: "neutral",
  "not-run": "neutral",
};

/** How the status of an app, a service or a setup is shown. */
export function describeStatus(status: ProcessStatus) {
  const tone = tones[status];
  return {
    dotClass: statusTones[tone].dot,
    statusVariant: tone,
    processRunning: status === "starting" || status === "up" || status === "unhealthy",
  };
}
