/*
 * Bundles what starting a thread needs from the controller: folder operations, the thread service
 * and the reading of a run's attachment. It injects the connection, so it has to be called where
 * Vue's `inject` works, below a provider of that key.
 */
import { inject } from "vue";
import { createFolderService } from "../../projects/folder-service.ts";
import { callOperation } from "../../shell/base/call-operation.ts";
import { controllerConnectionKey } from "../../shell/base/connection/controller-connection.ts";
import { useProductServices } from "../../shell/services/host/product-services.ts";

export type NewThreadHost = ReturnType<typeof useNewThreadHost>;

/** What the start of a thread asks of the controller. */
export function useNewThreadHost() {
  const { bridge } = inject(controllerConnectionKey)!;
  return {
    folders: createFolderService(bridge),
    starts: useProductServices().threads,
    // The caller's `queryId` goes out as `runId`, the name that the operation takes.
    runAttachment: (
      { queryId, attachmentId }: { queryId: string; attachmentId: string },
      options?: { signal?: AbortSignal | undefined },
    ) => callOperation(bridge, "runs.attachment", { runId: queryId, attachmentId }, options),
  };
}
