/*
 * Answers a window's requests about a thread's environment by joining what the sandbox engine
 * knows with the controller's records. Reads add the latest image build, differences between apps
 * files and undeclared secrets to the engine's reply. Requests that start, stop or read logs first
 * refuse threads that work in a directory, whereas `status` gives those a plain reply. Work that
 * outlives its request, or changes what runs, ends with a signal to the activity hub.
 */
import type { TierBuild } from "#ipc/environment.ts";
import type { OperationReply, OperationRequest } from "#ipc/operations.ts";
import type { Log } from "#lib/log.ts";
import type { SecretStatus } from "#sandbox/sandboxes/runtime-plans.ts";
import { ENVIRONMENT_LIMITS as LIMITS } from "#shared/sandbox/environment-limits.ts";
import type { Controller } from "../../facade/controller.ts";
import type { ActivityHub } from "../../streams/activity-hub.ts";
import type { EnvironmentSources } from "../../thread-mcp/sandbox/environment-divergence.ts";
import { localEnvironmentDivergence } from "../../thread-mcp/sandbox/environment-divergence.ts";
import { DIRECTORY_THREAD, DirectoryThreadRefused } from "../../workspace/folders/directory.ts";
import type { ContainerRuntime } from "./container-runtime.ts";
import type { SecretDeclarations } from "./declared-by-thread.ts";
import { threadDeclaredSecrets } from "./declared-by-thread.ts";

type Status = OperationReply<"environment.status">;

export type ThreadEnvironmentOptions = {
  controller: SecretDeclarations & EnvironmentSources & Pick<Controller, "sandboxSecrets" | "takeOverProjectConfig">;
  runtime: ContainerRuntime;
  activity: ActivityHub;
  log: Log;
};

/** What a window asks of the apps and services of a thread. One that works in the person's folder has none. */
export class ThreadEnvironment {
  readonly #options: ThreadEnvironmentOptions;

  constructor(options: ThreadEnvironmentOptions) {
    this.#options = options;
  }

  async status({ threadId, logLines }: OperationRequest<"environment.status">): Promise<Status> {
    // A window asks for the status of any thread, so this is a reply and not an error.
    if (this.#isDirectory(threadId)) return { state: "not-prepared", message: DIRECTORY_THREAD.environment };
    const { controller, log, runtime } = this.#options;
    // Both run at once. A failed comparison is logged and counts as no difference, so it can't
    // take the status down with it; a failure of the engine's status still rejects.
    const [status, envConfigDivergence] = await Promise.all([
      runtime.sandboxes.status(threadId, { logLines }),
      localEnvironmentDivergence(controller, threadId).catch((error) => {
        log("Could not compare a thread's apps files with its project's.", error);
        return [];
      }),
    ]);
    // False when there are none, and spreading false adds no key, so the field is absent instead
    // of empty. Build and secrets below follow the same pattern.
    const divergence = envConfigDivergence.length > 0 && { envConfigDivergence };
    if (status.state !== "ready") return { ...status, ...divergence };
    const build = this.#buildOf(threadId);
    // Declared secrets come first, so the limit cuts undeclared ones before them.
    const secrets = [...(status.secrets ?? []), ...(await this.#undeclaredSecrets(threadId))].slice(0, LIMITS.secrets);
    return { ...status, ...divergence, ...(build && { build }), ...(secrets.length > 0 && { secrets }) };
  }

  /** What the person could otherwise neither see nor take away. */
  async #undeclaredSecrets(threadId: string): Promise<SecretStatus[]> {
    const { controller } = this.#options;
    const { projectId } = controller.threads.get(threadId);
    const declared = await threadDeclaredSecrets(controller, threadId);
    // The store speaks of a thread's value where the status speaks of the sandbox's; the rest of
    // each entry passes through.
    return controller.sandboxSecrets
      .undeclared(projectId, threadId, declared)
      .map(({ threadValue, ...secret }) => ({ ...secret, sandboxValue: threadValue }));
  }

  /**
   * Synchronous and without the directory check, unlike the full status.
   */
  summary({ threadId }: OperationRequest<"environment.summary">): OperationReply<"environment.summary"> {
    const build = this.#buildOf(threadId);
    return { ...this.#options.runtime.sandboxes.summary(threadId), ...(build && { build }) };
  }

  /** The latest build of an image for the thread's project. */
  #buildOf(threadId: string): TierBuild | null {
    const { controller, runtime } = this.#options;
    return runtime.projectImages.latestBuild(controller.threads.get(threadId).projectId);
  }

  logs({ threadId, ...log }: OperationRequest<"environment.logs">): Promise<OperationReply<"environment.logs">> {
    // This method is not async, so the refusal is thrown at the call itself and not through the
    // returned promise.
    this.#assertSandbox(threadId);
    return this.#options.runtime.sandboxes.logs(threadId, log);
  }

  /** Has the services and apps start in the background. */
  async activate({
    threadId,
    everything = false,
    services = everything,
    projectConfig = false,
  }: OperationRequest<"environment.activate">): Promise<OperationReply<"environment.activate">> {
    this.#assertSandbox(threadId);
    const { activity, controller, log, runtime } = this.#options;
    const { sandboxes } = runtime;
    // Taking over the project's config needs a prepared copy. Without one, or when it was not
    // asked for, this is an ordinary start. There `services` follows `everything` unless given:
    // with only `everything: true`, both are true.
    const workspace = controller.workspaces.forThread(threadId);
    if (!projectConfig || workspace?.status !== "prepared")
      return { state: await sandboxes.requestStart(threadId, { everything, services }) };

    // Must finish first, since the setup that is run again below has to find the new config.
    await controller.takeOverProjectConfig(workspace.id);
    // In this state nothing is run again, so the taken-over config is enough.
    if (sandboxes.summary(threadId).runtime === "workspace") return { state: "ready" };
    // What runs is still the earlier one.
    void sandboxes
      .rerunSetup(threadId)
      .catch((error) => log("A sandbox did not start with the apps file that its thread took over.", error))
      .finally(() => activity.change(threadId));
    // Returned before the setup ends. A failure is only logged, and the hub's signal tells windows
    // to look again either way.
    return { state: "starting" };
  }

  /** One app, or all of them. */
  async control(
    action: "start" | "stop" | "restart",
    { threadId, app }: OperationRequest<"environment.start">,
  ): Promise<Status> {
    // Stands outside the `try`, so a refused request signals no change.
    this.#assertSandbox(threadId);
    const { activity, runtime } = this.#options;
    try {
      // The `await` matters: without it, `finally` would signal before the action has ended.
      return await runtime.sandboxes[action](threadId, app);
    } finally {
      // Also after a failure, since part of the apps may have changed by then.
      activity.change(threadId);
    }
  }

  #isDirectory(threadId: string): boolean {
    return this.#options.controller.threads.get(threadId).place === "directory";
  }

  #assertSandbox(threadId: string): void {
    if (this.#isDirectory(threadId)) throw new DirectoryThreadRefused(DIRECTORY_THREAD.environment);
  }
}
