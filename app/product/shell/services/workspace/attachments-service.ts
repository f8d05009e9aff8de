import type { WindowBridge } from "#ipc/window-bridge.ts";
import { callOperation } from "../../base/call-operation.ts";
import { createProducedAttachmentsLoader } from "./produced-attachments-loader.ts";

type CallOptions = { signal?: AbortSignal | undefined };
type ThreadPage = { threadId: string; limit: number; cursor?: string | null | undefined };

export type AttachmentsService = ReturnType<typeof createAttachmentsService>;

/** Reads what a thread's runs produced and what was attached to their prompts. */
export function createAttachmentsService(bridge: Pick<WindowBridge, "invoke">) {
  const produced = (runIds: string[], options?: CallOptions) =>
    callOperation(bridge, "runs.producedAttachments", { runIds }, options);

  const service = {
    threadAttachments: ({ threadId, limit, cursor }: ThreadPage, options?: CallOptions) =>
      callOperation(bridge, "runs.threadAttachments", { threadId, limit, ...(cursor && { cursor }) }, options),
    /** Asks anew for this one run; `batch` is for the many cards of a transcript. */
    runAttachments: async (runId: string, options?: CallOptions) => (await produced([runId], options))[runId] ?? [],
    async promptAttachment(runId: string, attachmentId: string) {
      const content = await callOperation(bridge, "runs.attachment", { runId, attachmentId });
      return { ...content, byteSize: estimatedSize(content.url) };
    },
  };
  const { load, onChange } = createProducedAttachmentsLoader(service, (runIds, signal) => produced(runIds, { signal }));
  return Object.assign(service, { batch: { load, onChange } });
}

/** The size of what a base64 data URL holds, give or take its padding. */
function estimatedSize(url: string): number {
  const comma = url.indexOf(",");
  return comma < 0 ? 0 : Math.floor(((url.length - comma - 1) * 3) / 4);
}
