import { inject } from "vue";
import { recordKey, windowPromptRecords } from "../../conversation/prompt-storage/prompt-storage.ts";
import { controllerConnectionKey } from "../../shell/connection/controller-connection.ts";
import { callOperation } from "../../shell/host/call-operation.ts";
import { useProductServices } from "../../shell/host/product-services.ts";
import { createThreadStarts } from "../../shell/threads/thread-starts.ts";
import { createFolderService } from "./folder/folder-service.ts";

export type NewThreadHost = ReturnType<typeof useNewThreadHost>;

/** What the start of a thread asks of the controller. */
export function useNewThreadHost() {
  const { bridge } = inject(controllerConnectionKey)!;
  const { identity, models } = useProductServices();

  return {
    folders: createFolderService(bridge),
    /** Starts carry the branch and the folder's state that were chosen with the saved submission. */
    starts: createThreadStarts({
      bridge,
      async resolveSelection(selection) {
        if (selection.kind === "model") return selection;
        const first = await models.defaultManualSelection();
        return first && { ...selection, ...first };
      },
      pendingStart: (threadId) => windowPromptRecords.saved.get(recordKey(identity.scopeKey.value, threadId)) ?? null,
    }),
    runAttachment: (
      { queryId, attachmentId }: { queryId: string; attachmentId: string },
      options?: { signal?: AbortSignal | undefined },
    ) => callOperation(bridge, "runs.attachment", { runId: queryId, attachmentId }, options),
    templates: {
      list: () => callOperation(bridge, "templates.list"),
      use: (templateId: string) => callOperation(bridge, "templates.use", { templateId }),
    },
  };
}
