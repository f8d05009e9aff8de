/*
 * Groups the "tarn." operations into one service that a page gets by injection. Each method passes
 * its request to `callOperation` unchanged, except `send`, which checks the message length first.
 */
import { type InjectionKey, inject } from "vue";
import type { OperationName, OperationRequest } from "#ipc/operations.ts";
import type { WindowBridge } from "#ipc/window-bridge.ts";
import { callOperation } from "../../base/call-operation.ts";
import { withinLimit } from "../forum/forum-service.ts";

export type TarnService = ReturnType<typeof createTarnService>;
export const tarnServiceKey: InjectionKey<TarnService> = Symbol("tarn.tarn");
/**
 * Call it during setup, below whatever provides the key; the `!` only tells the compiler that a
 * service is there.
 */
export const useTarnService = (): TarnService => inject(tarnServiceKey)!;

/** The application's own agent as its page knows it. */
export function createTarnService(bridge: Pick<WindowBridge, "invoke">) {
  // Fixing the name first ties the request type to that operation.
  const calls =
    <Name extends OperationName>(name: Name) =>
    (request: OperationRequest<Name>) =>
      callOperation(bridge, name, request);
  return {
    context: calls("tarn.context"),
    enable: calls("tarn.enable"),
    // Being async, it turns an error thrown by `withinLimit` into a rejection, so callers handle
    // one kind of failure.
    send: async (message: OperationRequest<"tarn.send">) =>
      callOperation(bridge, "tarn.send", withinLimit(message, "A message to Tarn")),
    overview: calls("tarn.overview"),
    team: calls("tarn.team"),
    worker: {
      read: calls("tarn.worker.read"),
      review: calls("tarn.worker.review"),
    },
    autonomy: {
      get: calls("tarn.autonomy.get"),
      set: calls("tarn.autonomy.set"),
      command: calls("tarn.autonomy.command"),
    },
  };
}
