import type {
  WorkspaceEntryInput,
  WorkspaceEntryResult,
  WorkspaceWriteInput,
  WorkspaceWriteResult,
} from "#ipc/workspace.ts";
import type { FileReadReply } from "./file-state.ts";

/** The files of a thread, as the host reads and writes them. */
export type FilesService = {
  readFile(threadId: string, filePath: string): Promise<FileReadReply>;
  writeFile(threadId: string, request: WorkspaceWriteInput): Promise<WorkspaceWriteResult>;
  entryOperation(threadId: string, request: WorkspaceEntryInput): Promise<WorkspaceEntryResult>;
};
