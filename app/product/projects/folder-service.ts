import type { FolderPreflight, FolderSelection, LocalProject, ProjectBranches } from "#ipc/projects.ts";
import type { WindowBridge } from "#ipc/window-bridge.ts";
import { callOperation } from "../shell/base/call-operation.ts";

export type FolderService = ReturnType<typeof createFolderService>;

/** What the window asks of the folders that threads work in. A folder goes by its selection, never by a path. */
export function createFolderService(bridge: WindowBridge) {
  const branches = new Map<string, Promise<ProjectBranches>>();

  return {
    branches: {
      defaultLabel: "Current working tree",
      defaultAction: "Use current working tree",
      defaultDescription: "Copy each repository as it is in your folder",
      fallbackDescription: "Others will use their current working tree.",
      /** Asked once for each project; a failure is asked again. */
      load(projectId: string): Promise<ProjectBranches> {
        const known = branches.get(projectId);
        if (known) return known;
        const loading = callOperation(bridge, "projects.branches", { projectId });
        branches.set(projectId, loading);
        loading.catch(() => branches.delete(projectId));
        return loading;
      },
    },

    /** Lets the person choose a folder; null when they cancel. */
    choose: (): Promise<FolderSelection | null> => callOperation(bridge, "projects.pick"),
    inspect: (selectionId: string): Promise<FolderPreflight> =>
      callOperation(bridge, "projects.inspect", { selectionId }),
    inspectProject: (projectId: string): Promise<FolderPreflight> =>
      callOperation(bridge, "projects.inspect", { projectId }),

    reconnect: (projectId: string, { selectionId }: FolderSelection): Promise<LocalProject> =>
      callOperation(bridge, "projects.reconnect", { projectId, selectionId }),
    /** Says that the folder in the place of a restored project's is still its own. */
    confirmRestored: (projectId: string): Promise<LocalProject> =>
      callOperation(bridge, "projects.reconnect", { projectId, selectionId: null }),
    async open(
      { selectionId }: FolderSelection,
      { includeUntracked, name }: { includeUntracked: boolean; name?: string | undefined },
    ): Promise<LocalProject> {
      const request = { selectionId, includeUntracked, ...(name && { name }) };
      const { includeUntracked: _, ...project } = await callOperation(bridge, "projects.choose", request);
      return project;
    },

    syncStatus: (projectId: string, baseBranch: string | null, fetch: boolean) =>
      callOperation(bridge, "projects.syncStatus", { projectId, baseBranch, fetch }),
    pull: (projectId: string, baseBranch: string | null) =>
      callOperation(bridge, "projects.pull", { projectId, baseBranch }),
  };
}
