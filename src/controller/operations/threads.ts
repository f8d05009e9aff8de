/*
 * Turns requests about threads into calls on the controller. Lookups and the mode are store
 * entries that go to its `threads` or query its database; renaming, forking, marking and settings
 * go through the controller's own methods. Archiving is the one entry here that also uses the
 * third argument, the run side, which may be absent.
 */
import { z } from "zod";
import { threads as requests } from "#ipc/threads.ts";
import { uuidSchema } from "#shared/ids.ts";
import { localThreadSettingsTarget } from "#shared/product/delivery-settings.ts";
import { threadModeSettingSchema } from "#shared/product/thread-vocabulary.ts";
import { findThreadPassages } from "../storage/history/thread-passages.ts";
import { localRunContext } from "../storage/run-context.ts";
import type { OperationEntries } from "./entry.ts";
import { entry, storeEntry } from "./entry.ts";

/**
 * Strict, so a request with a field besides these is refused and not quietly trimmed. What
 * `extend` builds on it stays strict.
 */
const thread = z.strictObject({ threadId: uuidSchema });
/**
 * Serves starring, pinning and archiving. `value` is the state that is wanted and no toggle, so a
 * repeated request asks for the same state again.
 */
const mark = thread.extend({ value: z.boolean() });

/**
 * `setThreadMode` takes null as a mode, but the field can't be left out: `nullable` does not make
 * it optional.
 */
export const threadOperations = {
  // The facade takes it apart before it checks it.
  startThread: entry(z.looseObject({}), (controller, request) => controller.startThread(request)),
  starterChoices: storeEntry(thread, ({ threads }, { threadId }) => threads.starterChoices(threadId)),
  findThreadStart: storeEntry(thread, ({ threads }, { threadId }) => threads.findStart(threadId)),
  getThread: storeEntry(thread, ({ threads }, { threadId }) => threads.row(threadId)),
  listThreads: storeEntry(requests["threads.list"].request, ({ threads }, { projectId }) => threads.list(projectId)),
  findThreadPassages: storeEntry(requests["threads.findPassages"].request, ({ database }, search) =>
    findThreadPassages(database, search),
  ),
  loadConversation: entry(thread, (controller, { threadId }) => controller.loadConversation(threadId)),
  threadRunContext: storeEntry(thread, ({ database }, { threadId }) => localRunContext(database, threadId)),
  threadSettings: entry(localThreadSettingsTarget, (controller, target) => controller.threadSettings(target)),
  updateThreadSettings: entry(requests["threads.updateSettings"].request, (controller, { threadId, patch }) =>
    controller.updateThreadSettings(threadId, patch),
  ),
  // No list shows the mode, so nobody is told of the change.
  setThreadMode: storeEntry(
    thread.extend({ mode: threadModeSettingSchema.nullable() }),
    ({ threads }, { threadId, mode }) => threads.setMode(threadId, mode),
  ),
  renameThread: entry(requests["threads.rename"].request, (controller, { threadId, title }) =>
    controller.renameThread(threadId, title),
  ),
  forkThread: entry(requests["threads.fork"].request, (controller, fork) => controller.forkThread(fork)),
  dismissThreadAttention: entry(thread.extend({ runId: uuidSchema }), (controller, { threadId, runId }) =>
    controller.dismissThreadAttention(threadId, runId),
  ),
  setThreadStarred: entry(mark, (controller, { threadId, value }) => controller.setThreadStarred(threadId, value)),
  setThreadPinned: entry(mark, (controller, { threadId, value }) => controller.setThreadPinned(threadId, value)),
  setThreadArchived: entry(mark, (controller, { threadId, value }, execution) => {
    // It may have no run yet by which it could be stopped.
    if (value) execution?.goalStage.stopCheck(threadId);
    // Without a run side the controller gets no callback, and so no means from here to cancel
    // runs. The goal check is stopped before this call, and only when a thread is put away, not
    // when it is brought back.
    return controller.setThreadArchived(threadId, value, execution ? (runId) => execution.cancelRun(runId) : undefined);
  }),
} satisfies OperationEntries;
