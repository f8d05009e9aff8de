import type { App } from "electron";

/** Whether this is an installed build: not the sources under the shell's own launcher, nor a folder copied into a shell. */
export function isPackagedApp(
  app: Pick<App, "isPackaged" | "getAppPath">,
  process: { readonly defaultApp?: boolean },
): boolean {
  return app.isPackaged && !process.defaultApp && app.getAppPath().endsWith(".asar");
}
