import type { WindowBridge } from "#ipc/window-bridge.ts";
import type { WorkspaceEntryInput, WorkspaceUploadInput, WorkspaceWriteInput } from "#ipc/workspace.ts";
import { callOperation } from "../../base/call-operation.ts";

type CallOptions = { signal?: AbortSignal | undefined };

/** Reads the files that a thread works on, and what changed in them. Paths are within its workspace. */
export function createWorkspaceFilesClient(bridge: Pick<WindowBridge, "invoke">) {
  return {
    listDir: (threadId: string, dirPath = "", options?: CallOptions) =>
      callOperation(bridge, "workspace.listDir", { threadId, dirPath }, options),
    readFile: (threadId: string, filePath: string, options?: CallOptions) =>
      callOperation(bridge, "workspace.readFile", { threadId, filePath }, options),
    search: (threadId: string, query: string, filesOnly = false, options?: CallOptions) =>
      callOperation(bridge, "workspace.search", { threadId, query, filesOnly }, options),
    changes: (threadId: string, options?: CallOptions) =>
      callOperation(bridge, "workspace.changes", { threadId }, options),
    diffFile: (threadId: string, path: string, options?: CallOptions) =>
      callOperation(bridge, "workspace.diffFile", { threadId, path }, options),
  };
}

export type WorkspaceFilesService = ReturnType<typeof createWorkspaceFilesService>;

/** Reads and changes the files that a thread works on. Paths are within its workspace. */
export function createWorkspaceFilesService(bridge: Pick<WindowBridge, "invoke">) {
  const { listDir, readFile, search } = createWorkspaceFilesClient(bridge);
  return {
    /** Where the page loads an image, video, sound or PDF from. Another version of it has another address. */
    previewUrl: (threadId: string, filePath: string, version: string) =>
      `/api/workspace/file-preview?${new URLSearchParams({ threadId, filePath, version })}`,

    /** Whether the thread works in the person's own folder, whose files are only read here. */
    readsOnly: async (threadId: string, options?: CallOptions): Promise<boolean> =>
      (await callOperation(bridge, "threads.get", { threadId }, options))?.place === "directory",
    /** Where the folder of the thread's project lies. */
    async projectFolder(threadId: string): Promise<string | null> {
      const thread = await callOperation(bridge, "threads.get", { threadId });
      const projects = await callOperation(bridge, "projects.list");
      return projects.find(({ id }) => id === thread?.projectId)?.path ?? null;
    },

    listDir,
    readFile,
    search: (threadId: string, query: string, options: CallOptions & { filesOnly?: boolean | undefined } = {}) =>
      search(threadId, query, options.filesOnly, options),
    searchText: (threadId: string, query: string, options?: CallOptions) =>
      callOperation(bridge, "workspace.searchText", { threadId, query }, options),

    writeFile: (threadId: string, request: WorkspaceWriteInput) =>
      callOperation(bridge, "workspace.writeFile", { threadId, ...request }),
    entryOperation: (threadId: string, request: WorkspaceEntryInput) =>
      callOperation(bridge, "workspace.entryOperation", { threadId, ...request }),
    uploadFile: (threadId: string, request: WorkspaceUploadInput) =>
      callOperation(bridge, "workspace.uploadFile", { threadId, ...request }),
  };
}
