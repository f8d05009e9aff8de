import type { TierBuild } from "#ipc/environment.ts";
import type { Log } from "#lib/log.ts";
import type { Controller } from "../../facade/controller.ts";
import type { Consent } from "../consent.ts";
import type { Route } from "../host/routes.ts";
import { AppControlAttempts } from "./app-control-attempts.ts";
import { EnvironmentChanges } from "./environment-changes.ts";
import type { EnvironmentConfigOptions } from "./environment-config.ts";
import { EnvironmentConfig } from "./environment-config.ts";
import { environmentRoutes } from "./environment-routes.ts";
import { SandboxControl } from "./sandbox-control.ts";
import { sandboxRoutes } from "./sandbox-routes.ts";
import type { ThreadSandbox } from "./thread-sandbox.ts";

export type SandboxToolsOptions = {
  controller: EnvironmentConfigOptions["controller"] & Pick<Controller, "environmentConfigs">;
  sandbox: ThreadSandbox;
  /** The images that the sandboxes of a project start from. */
  images?: {
    latestBuild(projectId: string): TierBuild | null;
    /** Has them built anew in the background for changed apps files; false when the project has none. */
    rebuild(projectId: string): Promise<boolean>;
  };
  consent: Consent;
  /** Whoever shows the thread should look again. */
  changed(threadId: string): void;
  log: Log;
};

/** What runs can do with the sandbox of their thread. */
export class SandboxTools {
  readonly routes: Route[];
  readonly #attempts = new AppControlAttempts();

  constructor({ controller, sandbox, images, consent, changed, log }: SandboxToolsOptions) {
    const environments = new EnvironmentConfig({ controller, sandbox, log });
    const changes = new EnvironmentChanges({
      environments,
      store: controller.environmentConfigs,
      changed,
      async portsPending(threadId) {
        const status = await sandbox.read(threadId);
        return status.state === "ready" && status.portsPending;
      },
      rebuildImages: async (projectId) => (await images?.rebuild(projectId)) ?? false,
      log,
    });
    this.routes = [
      ...sandboxRoutes({
        sandbox,
        control: new SandboxControl({ sandbox, attempts: this.#attempts, log }),
        imageBuild: (threadId) => images?.latestBuild(controller.threads.get(threadId).projectId) ?? null,
      }),
      ...environmentRoutes({ environments, changes, consent, secrets: controller.sandboxSecrets.store, changed }),
    ];
  }

  /** Forgets an ended run. */
  release(runId: string): void {
    this.#attempts.release(runId);
  }
}
