import type { WindowBridge } from "#ipc/window-bridge.ts";
import { callOperation } from "../../base/call-operation.ts";
import { type AppAction, type CallOptions, createEnvironmentClient, requireReady } from "./environment-client.ts";
import { type LogTarget, logsView } from "./logs-view.ts";

type Target = Pick<LogTarget, "kind" | "name">;

/** Reads the logs of a thread's sandbox for its Logs pane. */
export function createLogsService(bridge: Pick<WindowBridge, "invoke">) {
  const client = createEnvironmentClient(bridge);
  return {
    /** Asks for the last lines too: a setup's outcome stands in its log alone. */
    read: async (threadId: string, options?: CallOptions) =>
      logsView(await client.status(threadId, { ...options, logLines: 100 })),

    /** An app has two logs: its own output and, in the mode "setup", that of its setup. */
    async tail(threadId: string, { kind, name }: Target, mode: string, options?: CallOptions): Promise<string> {
      const log = kind === "app" && mode === "setup" ? "setup" : kind;
      const request = { threadId, name, kind: log, lines: 500 } as const;
      return (await callOperation(bridge, "environment.logs", request, options)).content;
    },

    async control(threadId: string, target: Target, action: AppAction | "setup"): Promise<void> {
      if (target.kind !== "app" || action === "setup") throw new Error("This log does not expose that control.");
      requireReady(await client[action](threadId, target.name));
    },
  };
}
