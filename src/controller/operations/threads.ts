import { z } from "zod";
import { threads } from "#ipc/threads.ts";
import { uuidSchema } from "#shared/ids.ts";
import { localThreadSettingsTarget } from "#shared/product/delivery-settings.ts";
import { threadModeSettingSchema } from "#shared/product/thread-vocabulary.ts";
import type { OperationEntries } from "./entry.ts";
import { entry } from "./entry.ts";

const thread = z.strictObject({ threadId: uuidSchema });
const mark = thread.extend({ value: z.boolean() });

export const threadOperations = {
  // The facade takes it apart before it checks it.
  startThread: entry(z.looseObject({}), (controller, request) => controller.startThread(request)),
  starterChoices: entry(thread, (controller, { threadId }) => controller.threads.starterChoices(threadId)),
  findThreadStart: entry(thread, ({ operations }, { threadId }) => operations.threads.findThreadStart(threadId)),
  getThread: entry(thread, ({ operations }, { threadId }) => operations.threads.getThread(threadId)),
  listThreads: entry(threads["threads.list"].request, ({ operations }, { projectId }) =>
    operations.threads.listThreads(projectId),
  ),
  loadConversation: entry(thread, ({ operations }, { threadId }) => operations.threads.loadConversation(threadId)),
  threadRunContext: entry(thread, ({ operations }, { threadId }) => operations.threads.runContext(threadId)),
  threadSettings: entry(localThreadSettingsTarget, ({ operations }, target) =>
    operations.threads.threadSettings(target),
  ),
  updateThreadSettings: entry(threads["threads.updateSettings"].request, ({ operations }, { threadId, patch }) =>
    operations.threads.updateThreadSettings(threadId, patch),
  ),
  setThreadMode: entry(
    thread.extend({ mode: threadModeSettingSchema.nullable() }),
    ({ operations }, { threadId, mode }) => operations.threads.setThreadMode(threadId, mode),
  ),
  renameThread: entry(threads["threads.rename"].request, ({ operations }, { threadId, title }) =>
    operations.threads.renameThread(threadId, title),
  ),
  forkThread: entry(threads["threads.fork"].request, ({ operations }, fork) => operations.threads.forkThread(fork)),
  dismissThreadAttention: entry(thread.extend({ runId: uuidSchema }), ({ operations }, { threadId, runId }) =>
    operations.threads.dismissThreadAttention(threadId, runId),
  ),
  setThreadStarred: entry(mark, ({ operations }, { threadId, value }) =>
    operations.threads.setThreadStarred(threadId, value),
  ),
  setThreadPinned: entry(mark, ({ operations }, { threadId, value }) =>
    operations.threads.setThreadPinned(threadId, value),
  ),
  setThreadArchived: entry(mark, (controller, { threadId, value }, execution) =>
    controller.setThreadArchived(threadId, value, execution ? (runId) => execution.cancelRun(runId) : undefined),
  ),
} satisfies OperationEntries;
