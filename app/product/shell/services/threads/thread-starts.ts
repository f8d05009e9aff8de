/*
 * Turns what was chosen for a new thread into a "threads.start" request and its reply or failure
 * into a StartResult. The model resolved for a thread id is held between attempts, so repeating a
 * start whose outcome is unknown sends the same model. It is released once the start succeeded or
 * was refused. When the outcome stays unknown, findStart() can ask whether the start arrived.
 */
import type { OperationRequest } from "#ipc/operations.ts";
import type { WindowBridge } from "#ipc/window-bridge.ts";
import type { ModelSelection } from "#shared/product/model-selection.ts";
import type { ThreadModeSetting } from "#shared/product/thread-vocabulary.ts";
import { callOperation, OperationFailure } from "../../base/call-operation.ts";
import { failureMessage } from "../../base/status/failure-message.ts";
import { buildRunIntent, type ComposerPrompt, promptAttachmentFields } from "../conversation/run-intent.ts";
import { HeldSelections, NO_MODEL, type ResolveSelection } from "../providers/model-resolution.ts";

type StartOperation = OperationRequest<"threads.start">;

export type StartRequest = {
  /** Chosen by the window: the same id again asks for the same start. */
  threadId: string;
  /**
   * Null while no folder is chosen; start() then answers "rejected" without calling anything.
   */
  projectId: string | null;
  prompt: ComposerPrompt;
  modelSelection: ModelSelection;
  modeSetting: ThreadModeSetting;
  runSettings?: StartOperation["runSettings"];
  deliverySettings?: StartOperation["deliverySettings"];
  folderSource?: StartOperation["folderSource"];
  place?: StartOperation["place"];
};

/** What the new-thread page saved beside the prompt. */
export type PendingStart = Partial<Pick<StartOperation, "baseBranch" | "folderSource" | "deliverySettings">>;

/**
 * "reconciled" marks a start that was already known: one that the reply calls a replay, or one
 * that findStart() found.
 */
export type StartResult =
  { ok: true; threadId: string; runId: string; reconciled?: true } | { ok: false; error: StartError };
export type StartError = {
  /** After "network" the thread may have been started all the same. */
  kind: "rejected" | "not-found" | "network";
  message: string;
  cause?: unknown;
};

export type ThreadStartOptions = {
  bridge: WindowBridge;
  resolveSelection: ResolveSelection;
  pendingStart?: ((threadId: string) => PendingStart | null) | undefined;
};

type CallOptions = { signal?: AbortSignal | undefined };

/** Starts threads. Every outcome is a result; nothing here rejects. */
export function createThreadStarts({ bridge, resolveSelection, pendingStart = () => null }: ThreadStartOptions) {
  // Lives as long as the returned object, so attempts share held models only when they go through
  // the same one.
  const selections = new HeldSelections(resolveSelection);

  return {
    async start(request: StartRequest, options?: CallOptions): Promise<StartResult> {
      const { threadId, projectId, prompt, modelSelection, modeSetting, place, runSettings } = request;
      if (!projectId) return failure("rejected", "Choose a folder to work in first.");
      try {
        // Keyed by thread id: a new attempt under the same id gets the model held for it.
        const selection = await selections.take(threadId, modelSelection);
        if (!selection) return failure("rejected", NO_MODEL);
        const saved = pendingStart(threadId) ?? {};
        const { baseBranch } = saved;
        // Saved values are spread last and win over those of the request. With folderSource
        // "origin" saved, "origin" is sent whatever the request says.
        const { folderSource, deliverySettings } = { ...request, ...saved };
        // Choices left open are omitted from the request. runSettings is compared with undefined,
        // so that null still gets through.
        const reply = await callOperation(
          bridge,
          "threads.start",
          {
            threadId,
            projectId,
            intent: buildRunIntent(prompt, { selection, mode: modeSetting }),
            ...promptAttachmentFields(prompt),
            ...(place && { place }),
            ...(baseBranch && { baseBranch }),
            ...(folderSource && { folderSource }),
            ...(deliverySettings && { deliverySettings }),
            ...(runSettings !== undefined && { runSettings }),
          },
          options,
        );
        selections.forget(threadId);
        return { ok: true, threadId: reply.threadId, runId: reply.runId, ...(reply.replay && { reconciled: true }) };
      } catch (error) {
        // Only an OperationFailure with a code other than "failed" proves a refusal. Anything else
        // thrown above leaves open whether the start was received, so it becomes "network" and the
        // model stays held for the next attempt.
        const isRefused = error instanceof OperationFailure && error.code !== "failed";
        if (isRefused) selections.forget(threadId);
        return failure(isRefused ? "rejected" : "network", "Could not start the thread.", error);
      }
    },

    /** Whether the controller knows a start of this thread. */
    async findStart(threadId: string, options?: CallOptions): Promise<StartResult> {
      try {
        const receipt = await callOperation(bridge, "threads.findStart", { threadId }, options);
        return receipt
          ? { ok: true, ...receipt, reconciled: true }
          : failure("not-found", "This thread was not started.");
      } catch (error) {
        // Whatever kept the answer away, the thread may be there.
        return failure("network", "Could not find out whether the thread was started.", error);
      }
    },
  };
}

function failure(kind: StartError["kind"], message: string, cause?: unknown): StartResult {
  // The cause is added only when something was thrown, so plain refusals carry no such key.
  return { ok: false, error: { kind, message: failureMessage(cause, message), ...(cause !== undefined && { cause }) } };
}
