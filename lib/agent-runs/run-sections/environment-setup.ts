import { text } from "./texts.ts";

export const ENVIRONMENT_SETUP_SAFETY_LINE = text("environment-safety");
export const PROMOTE_CHANGED_CONFIG_LINE = text("promote-changed-config");
export const CAPTURE_READINESS_STANDARD_LINES = text("capture-readiness");

const DEV_SERVER = /\b(dev|serve|watch|vite)\b/;

/** Whether the app's server follows the files, so that an agent need not restart it. */
export function isDevServerApp(app: { hmrPort?: number | null | undefined; startup: readonly string[] }): boolean {
  return Boolean(app.hmrPort) || app.startup.some((command) => DEV_SERVER.test(command));
}
