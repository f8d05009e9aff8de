import type { EnvironmentLogRequest } from "#ipc/environment.ts";
import type { WindowBridge } from "#ipc/window-bridge.ts";
import { callOperation } from "../../base/call-operation.ts";
import { type AppAction, type CallOptions, createEnvironmentClient, requireReady } from "./environment-client.ts";
import { type LogsView, type LogTarget, logsView, setupsToRead } from "./logs-view.ts";

type Target = Pick<LogTarget, "kind" | "name">;

/** Reads the logs of a thread's sandbox for its Logs pane. */
export function createLogsService(bridge: Pick<WindowBridge, "invoke">) {
  const client = createEnvironmentClient(bridge);
  const readLog = async (request: EnvironmentLogRequest, options?: CallOptions) =>
    (await callOperation(bridge, "environment.logs", request, options)).content;

  return {
    /** Asks for the last lines too: a setup's outcome stands in its log alone. */
    async read(threadId: string, options?: CallOptions): Promise<LogsView> {
      const status = await client.status(threadId, { ...options, logLines: 100 });
      const setups = setupsToRead(status).map(async (name): Promise<[string, string]> => {
        const log = readLog({ threadId, kind: "setup", name, lines: 100 }, options);
        // Its own tab says why it can't be read.
        return [name, await log.catch(() => "")];
      });
      return logsView(status, new Map(await Promise.all(setups)));
    },

    /** An app has two logs: its own output and, in the mode "setup", that of its setup. */
    tail(threadId: string, { kind, name }: Target, mode: string, options?: CallOptions): Promise<string> {
      const log = kind === "app" && mode === "setup" ? "setup" : kind;
      return readLog({ threadId, name, kind: log, lines: 500 }, options);
    },

    async control(threadId: string, target: Target, action: AppAction | "setup"): Promise<void> {
      if (target.kind !== "app" || action === "setup") throw new Error("This log does not expose that control.");
      requireReady(await client[action](threadId, target.name));
    },
  };
}
