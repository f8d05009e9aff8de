import type { EnvironmentAppStatus } from "#ipc/environment.ts";

type SandboxApp = { name: string; status: EnvironmentAppStatus; url?: string | null; primary?: boolean };

/** The app to show: the one that is named, else the one that a person most likely wants to see. */
export function chooseApp<App extends SandboxApp>(apps: readonly App[], name?: string | null): App | undefined {
  return (
    apps.find((app) => app.name === name) ??
    apps.find(({ primary }) => primary) ??
    apps.find(({ status, url }) => status === "up" && url) ??
    apps[0]
  );
}
