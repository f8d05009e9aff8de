import type { OperationRequest } from "#ipc/operations.ts";
import type { WindowBridge } from "#ipc/window-bridge.ts";
import { callOperation } from "../../base/call-operation.ts";

type CallOptions = { signal?: AbortSignal | undefined };

export type WireframeService = ReturnType<typeof createWireframeService>;

/** Names the wireframes of a thread and reads what is pinned to them. */
export function createWireframeService(bridge: Pick<WindowBridge, "invoke">) {
  return {
    /** The id to which comments on a wireframe are pinned: always the same one for the same source in a thread. */
    share: async (request: OperationRequest<"wireframes.share">, options?: CallOptions) =>
      (await callOperation(bridge, "wireframes.share", request, options)).id,
    /** The comments on a wireframe with their replies, oldest first. */
    annotations: (wireframeId: string, options?: CallOptions) =>
      callOperation(bridge, "wireframes.annotations", { id: wireframeId }, options),
  };
}
