import { join } from "node:path";
import { onTestFinished } from "vitest";
import { type Application, type ApplicationOptions, openApplication } from "./running-application.ts";
import { temporaryFolder } from "./temporary-folder.ts";

export { type Application, ownerOf } from "./running-application.ts";

/** Starts the built application, with data of its own unless told otherwise, and ends it with the test. */
export async function startApplication(options: Partial<ApplicationOptions> = {}): Promise<Application> {
  const application = openApplication({
    dataDir: join(await temporaryFolder(), "data"),
    socket: join(await temporaryFolder(), "desktop"),
    ...options,
  });
  onTestFinished(() => application.end());
  return application;
}
