import type { EnvironmentStatus } from "#ipc/environment.ts";
import type { OperationRequest } from "#ipc/operations.ts";
import type { WindowBridge } from "#ipc/window-bridge.ts";
import { callOperation } from "../../base/call-operation.ts";

export type CallOptions = { signal?: AbortSignal | undefined };
export type AppAction = "start" | "stop" | "restart";
export type ReadyEnvironment = Extract<EnvironmentStatus, { state: "ready" }>;

/** What a start does beyond bringing back what belongs to the sandbox. */
export type StartWays = Omit<OperationRequest<"environment.activate">, "threadId">;

/** Asks and steers the sandbox of a thread. Without an app, an action is for every declared one. */
export function createEnvironmentClient(bridge: Pick<WindowBridge, "invoke">) {
  const act = (action: AppAction) => (threadId: string, app?: string, options?: CallOptions) =>
    callOperation(bridge, `environment.${action}`, { threadId, ...(app && { app }) }, options);
  return {
    status: (threadId: string, { logLines, ...options }: CallOptions & { logLines?: number } = {}) =>
      callOperation(bridge, "environment.status", { threadId, ...(logLines && { logLines }) }, options),
    start: act("start"),
    stop: act("stop"),
    restart: act("restart"),
    activate: (threadId: string, options?: CallOptions, ways: StartWays = {}) =>
      callOperation(bridge, "environment.activate", { threadId, ...ways }, options),
    summary: (threadId: string, options?: CallOptions) =>
      callOperation(bridge, "environment.summary", { threadId }, options),
  };
}

/** The status of an environment that has apps, or else a failure that says why there are none. */
export function requireReady(status: EnvironmentStatus): ReadyEnvironment {
  if (status.state === "ready") return status;
  throw new Error(status.message ?? "No apps declared in apps.yml.");
}
