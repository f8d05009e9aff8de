/*
 * Puts together what acts on the sandboxes of threads, over one shared controller and one
 * container runtime. The constructor makes four parts and hands them narrow callbacks: database
 * lookups go by thread id, secret answers go to the coordinator, and starters ask the project
 * images for readiness but the sandboxes for the start itself. The class has no state beyond these
 * parts.
 */
import type { Log } from "#lib/log.ts";
import type { BackgroundWork } from "../../base/background-work.ts";
import { LocalDatabaseBrowser } from "../../database/local-database-browser.ts";
import type { ActivityHub } from "../../streams/activity-hub.ts";
import type { RunCoordinator } from "../coordinator/coordinator.ts";
import type { ContainerRuntime } from "./container-runtime.ts";
import type { RunSecretsOptions } from "./run-secrets.ts";
import { RunSecrets } from "./run-secrets.ts";
import { sandboxDatabases } from "./sandbox-databases.ts";
import type { StartersOptions } from "./starters.ts";
import { Starters } from "./starters.ts";
import type { ThreadEnvironmentOptions } from "./thread-environment.ts";
import { ThreadEnvironment } from "./thread-environment.ts";

type EnvironmentsOptions = {
  controller: RunSecretsOptions["controller"] & StartersOptions["controller"] & ThreadEnvironmentOptions["controller"];
  runtime: ContainerRuntime;
  coordinator: Pick<RunCoordinator, "answer">;
  activity: ActivityHub;
  background: BackgroundWork;
  log: Log;
};

/** What windows see and do of the threads' sandboxes. */
export class Environments {
  readonly databases: LocalDatabaseBrowser;
  readonly ofThread: ThreadEnvironment;
  readonly secrets: RunSecrets;
  readonly starters: Starters;

  constructor({ activity, background, controller, coordinator, log, runtime }: EnvironmentsOptions) {
    const { projectImages, sandboxes } = runtime;
    this.databases = new LocalDatabaseBrowser((threadId) => sandboxDatabases(controller, runtime, threadId));
    this.ofThread = new ThreadEnvironment({ controller, runtime, activity, log });
    this.secrets = new RunSecrets({
      controller,
      // Called through the coordinator, because a bare reference to the method would lose its
      // `this`.
      answer: (...given) => coordinator.answer(...given),
      sandboxes,
      background,
    });
    this.starters = new Starters({
      controller,
      environments: {
        // True only where a new thread would fork from an L2 image, so false while project images
        // are off or closed.
        isReady: (project) => projectImages.isReady(project),
        start: (threadId) => sandboxes.start(threadId),
      },
      background,
      // Starters report by thread id, and the activity hub passes the change on.
      changed: (threadId) => activity.change(threadId),
      log,
    });
  }
}
