import type { PreviewApp } from "../../../shell/services/environment/preview-service.ts";

const WORDS: Record<PreviewApp["status"], string> = {
  starting: "Starting",
  up: "Running",
  unhealthy: "Not healthy",
  error: "Failed",
  exited: "Ended",
  stopped: "Stopped",
};

export const appStatusWord = ({ status }: Pick<PreviewApp, "status">): string => WORDS[status];

/** Why an app shows no page. */
export function standingOf({ name, status, exitCode }: PreviewApp): string {
  if (status === "starting") return `${name} is starting`;
  if (status === "up" || status === "unhealthy") return `${name} runs, but has no address to show`;
  if (status === "error") return `${name} failed${exitCode === null ? "" : ` with exit code ${exitCode}`}`;
  return exitCode ? `${name} stopped with exit code ${exitCode}` : `${name} is not running`;
}
