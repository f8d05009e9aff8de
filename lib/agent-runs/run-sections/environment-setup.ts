import { text } from "./texts.ts";

export const ENVIRONMENT_SETUP_SAFETY_LINE = text("environment-safety");
export const PROMOTE_TO_PROJECT_LINES = text("promote-to-project");
export const PROMOTE_CHANGED_CONFIG_LINE = text("promote-changed-config");
export const CAPTURE_READINESS_STANDARD_LINES = text("capture-readiness");

const DEV_SERVER = /\b(dev|serve|watch|vite)\b/;
const REGENERATES = /(?:^|[\s:&|;])(dev|watch|vite)(?:[\s:&|;]|$)/;

/** Whether the app's server follows the files, so that an agent need not restart it. */
export function isDevServerApp(app: { hmrPort?: number | null | undefined; startup: readonly string[] }): boolean {
  return Boolean(app.hmrPort) || app.startup.some((command) => DEV_SERVER.test(command));
}

/** Whether the app makes its generated output anew when it starts. */
export function regeneratesDevArtifacts(startup: readonly string[]): boolean {
  return startup.some((command) => REGENERATES.test(command));
}
