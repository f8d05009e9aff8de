import type { BackgroundWork } from "../../base/background-work.ts";
import type { Controller } from "../../facade/controller.ts";
import type { ContainerRuntime } from "./container-runtime.ts";
import type { SecretScope } from "./secret-files.ts";
import { removeSecretFiles } from "./secret-files.ts";

type RefreshHost = {
  background: BackgroundWork;
  controller: Pick<Controller, "database" | "settings">;
  runtime: Pick<ContainerRuntime, "containers" | "sandboxes">;
  /** Nothing new begins any more. */
  closed: boolean;
};

/** Has shells of sandboxes take over what was saved or removed. Apps do when they start again. */
export function refreshSandboxes({ background, closed, controller, runtime }: RefreshHost, changed: SecretScope): void {
  if (closed) return;
  const { containers, sandboxes } = runtime;
  const { projectId, scope, threadId } = changed;
  const isForAll = scope === "project";
  background.track(isForAll ? sandboxes.refreshProjectShellEnvs(projectId) : sandboxes.refreshShellEnv(threadId));
  const isRunning = (workspaceId: string) => containers.receipt(workspaceId)?.phase === "running";
  background.track(removeSecretFiles(controller, changed, isRunning));
}
