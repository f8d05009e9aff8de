import type { SavedSecret } from "#ipc/sandbox-secret-fields.ts";
import type { BackgroundWork } from "../../base/background-work.ts";
import type { ContainerRuntime } from "./container-runtime.ts";

type RefreshHost = {
  background: BackgroundWork;
  runtime: Pick<ContainerRuntime, "sandboxes">;
  /** Nothing new begins any more. */
  closed: boolean;
};

/** Has shells in running sandboxes take over what was saved or removed. Apps do when they start again. */
export function refreshSandboxes(
  { background, closed, runtime }: RefreshHost,
  { projectId, scope, threadId }: { projectId: string; scope: SavedSecret["scope"]; threadId: string },
): void {
  if (closed) return;
  const { sandboxes } = runtime;
  const isForAll = scope === "project";
  background.track(isForAll ? sandboxes.refreshProjectShellEnvs(projectId) : sandboxes.refreshShellEnv(threadId));
}
