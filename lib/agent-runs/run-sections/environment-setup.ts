import { text } from "./texts.ts";

export const ENVIRONMENT_SETUP_SAFETY_LINE = text("environment-safety");
export const PROMOTE_TO_PROJECT_LINES = text("promote-to-project");
export const PROMOTE_CHANGED_CONFIG_LINE = text("promote-changed-config");
export const CAPTURE_READINESS_STANDARD_LINES = text("capture-readiness");

/** How an agent makes the first config of a project's environment, with the tools that the run has for it. */
export function firstEnvironmentLines({ rerunSetup, rebuild }: { rerunSetup: boolean; rebuild: boolean }): string {
  return text("first-environment", {
    safety: `${ENVIRONMENT_SETUP_SAFETY_LINE}\n`,
    apply: rerunSetup
      ? "`sandbox_rerun_setup` starts the services, runs setup and launches the apps in this container."
      : '`sandbox_control_app` with action "start" for each app that is not running. A launch runs the setup lists whose commands changed.',
    new_ports: rebuild
      ? "     This container publishes no app ports yet. When the saved config declares one, the save says so: then run `sandbox_rebuild` instead. It makes a new container that publishes the port, keeps the workspace and the services' data, runs every setup and launches the apps. Follow its operation with `sandbox_inspect`.\n"
      : "",
    again: rerunSetup ? "`sandbox_rerun_setup`" : "start the apps",
    clean_rebuild: rebuild
      ? "- FINISH WITH A CLEAN REBUILD: Once it works, run `sandbox_rebuild` and verify again. That shows what only worked because of something you did by hand.\n"
      : "",
  });
}

const DEV_SERVER = /\b(dev|serve|watch|vite)\b/;

/** Whether the app's server follows the files, so that an agent need not restart it. */
export function isDevServerApp(app: { hmrPort?: number | null | undefined; startup: readonly string[] }): boolean {
  return Boolean(app.hmrPort) || app.startup.some((command) => DEV_SERVER.test(command));
}
