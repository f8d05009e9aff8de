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
  findThreadStart: entry(thread, (controller, { threadId }) => controller.findThreadStart(threadId)),
  getThread: entry(thread, (controller, { threadId }) => controller.getThread(threadId)),
  listThreads: entry(threads["threads.list"].request, (controller, { projectId }) => controller.listThreads(projectId)),
  loadConversation: entry(thread, (controller, { threadId }) => controller.loadConversation(threadId)),
  threadRunContext: entry(thread, (controller, { threadId }) => controller.runContext(threadId)),
  threadSettings: entry(localThreadSettingsTarget, (controller, target) => controller.threadSettings(target)),
  updateThreadSettings: entry(threads["threads.updateSettings"].request, (controller, { threadId, patch }) =>
    controller.updateThreadSettings(threadId, patch),
  ),
  setThreadMode: entry(thread.extend({ mode: threadModeSettingSchema.nullable() }), (controller, { threadId, mode }) =>
    controller.setThreadMode(threadId, mode),
  ),
  renameThread: entry(threads["threads.rename"].request, (controller, { threadId, title }) =>
    controller.renameThread(threadId, title),
  ),
  forkThread: entry(threads["threads.fork"].request, (controller, fork) => controller.forkThread(fork)),
  dismissThreadAttention: entry(thread.extend({ runId: uuidSchema }), (controller, { threadId, runId }) =>
    controller.dismissThreadAttention(threadId, runId),
  ),
  setThreadStarred: entry(mark, (controller, { threadId, value }) => controller.setThreadStarred(threadId, value)),
  setThreadPinned: entry(mark, (controller, { threadId, value }) => controller.setThreadPinned(threadId, value)),
  setThreadArchived: entry(mark, (controller, { threadId, value }, execution) =>
    controller.setThreadArchived(threadId, value, execution ? (runId) => execution.cancelRun(runId) : undefined),
  ),
} satisfies OperationEntries;
