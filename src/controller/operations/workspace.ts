/*
 * Answers for a thread's workspace: preparing it, reading, searching and changing its files,
 * showing what changed and applying a plan. The choice between `storeEntry` and `entry` matters
 * here, as it settles whether a close waits. Writes, uploads and entry operations have to stay
 * store entries, or a close could cut them off halfway.
 */
import { z } from "zod";
import { workspace } from "#ipc/workspace.ts";
import { uuidSchema } from "#shared/ids.ts";
import type { OperationEntries } from "./entry.ts";
import { entry, storeEntry } from "./entry.ts";

/**
 * For the entries that need nothing but the thread; any further field is refused.
 */
const thread = z.strictObject({ threadId: uuidSchema });

/**
 * The three entries that change files pass on whatever remains beside `threadId`, so a new field
 * in their schemas reaches `files` by itself, while the reads name each field that they hand over.
 * `workspaceChanges` compares `unless` with undefined, so that any value given, even an empty one,
 * leads to `changesUnless`.
 */
export const workspaceOperations = {
  prepareWorkspace: entry(thread, (controller, { threadId }) => controller.prepareWorkspace(threadId)),
  getWorkspace: storeEntry(thread, ({ workspaces }, { threadId }) => workspaces.forThread(threadId)),
  workspaceWriteFile: storeEntry(workspace["workspace.writeFile"].request, ({ files }, { threadId, ...input }) =>
    files.writeFile(threadId, input),
  ),
  workspaceEntryOperation: storeEntry(
    workspace["workspace.entryOperation"].request,
    ({ files }, { threadId, ...input }) => files.entryOperation(threadId, input),
  ),
  workspaceUploadFile: storeEntry(workspace["workspace.uploadFile"].request, ({ files }, { threadId, ...input }) =>
    files.uploadFile(threadId, input),
  ),

  // Reads take long in a large copy. A close need not wait for them, since it cuts off nothing that is kept.
  workspaceSearchText: entry(workspace["workspace.searchText"].request, ({ files }, { threadId, query }) =>
    files.searchText(threadId, query),
  ),
  workspacePreviewFile: entry(workspace["workspace.previewFile"].request, ({ files }, { threadId, filePath }) =>
    files.previewFile(threadId, filePath),
  ),
  workspaceListDir: entry(workspace["workspace.listDir"].request, ({ files }, { threadId, dirPath }) =>
    files.listDir(threadId, dirPath),
  ),
  workspaceReadFile: entry(workspace["workspace.readFile"].request, ({ files }, { threadId, filePath }) =>
    files.readFile(threadId, filePath),
  ),
  workspaceSearch: entry(workspace["workspace.search"].request, ({ files }, { threadId, query, filesOnly }) =>
    files.search(threadId, query, { filesOnly }),
  ),
  workspaceChanges: entry(workspace["workspace.changes"].request, ({ files }, { threadId, unless }) =>
    unless === undefined ? files.changes(threadId) : files.changesUnless(threadId, unless),
  ),
  workspaceDiffFile: entry(workspace["workspace.diffFile"].request, ({ files }, { threadId, path }) =>
    files.diffFile(threadId, path),
  ),
  workspaceApplyPlan: entry(thread, (controller, { threadId }) => controller.applyPlan(threadId)),
} satisfies OperationEntries;
