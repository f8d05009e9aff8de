/*
 * Offers reads and changes of the opened projects as methods over the window bridge, keyed by
 * project id. Most hand back the answer of `callOperation` as it is, while a few unwrap one field
 * or drop the answer. No result is cached, so every call is a new request.
 */
import type { OperationRequest } from "#ipc/operations.ts";
import type { WindowBridge } from "#ipc/window-bridge.ts";
import { callOperation } from "../../base/call-operation.ts";

export type ProjectDetailsService = ReturnType<typeof createProjectDetailsService>;

/** What the window knows of the opened projects beside their names, and how it changes them. */
export function createProjectDetailsService(bridge: WindowBridge) {
  return {
    // Unwraps the list, so callers don't depend on the envelope of the answer.
    async details() {
      return (await callOperation(bridge, "projects.details")).projects;
    },
    appsYaml: (projectId: string) => callOperation(bridge, "projects.appsYaml", { projectId }),
    useAppsYaml: (projectId: string) => callOperation(bridge, "projects.useAppsYaml", { projectId }),
    rename: (projectId: string, name: string) => callOperation(bridge, "projects.rename", { projectId, name }),
    setDefault: (projectId: string) => callOperation(bridge, "projects.setDefault", { projectId }),
    // Resolves to the value in the answer and not to the one passed in, so a caller should show
    // what comes back.
    async setIncludeUntracked(projectId: string, includeUntracked: boolean): Promise<boolean> {
      const request = { projectId, includeUntracked };
      return (await callOperation(bridge, "projects.setIncludeUntracked", request)).includeUntracked;
    },
    remove: (projectId: string) => callOperation(bridge, "projects.remove", { projectId }),
    // Resolves without a value once the operation has answered; a failure still rejects.
    async reveal(projectId: string): Promise<void> {
      await callOperation(bridge, "projects.reveal", { projectId });
    },
    onePassword: (projectId: string) => callOperation(bridge, "projects.onePassword.get", { projectId }),
    onePasswordVaults: (projectId: string) => callOperation(bridge, "projects.onePassword.vaults", { projectId }),
    // Takes the whole request, project included, where its neighbours build theirs from an id.
    updateOnePassword: (change: OperationRequest<"projects.onePassword.update">) =>
      callOperation(bridge, "projects.onePassword.update", change),
  };
}
