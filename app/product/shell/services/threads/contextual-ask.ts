/*
 * Sends a question about a thread to the bridge as a run of its own, and cancels such a run by its
 * id. The model selection is resolved first, since the request names an engine.
 */
import type { WindowBridge } from "#ipc/window-bridge.ts";
import type { ModelSelection } from "#shared/product/model-selection.ts";
import type { PromptAttachment } from "#shared/product/prompt-attachments.ts";
import { callOperation } from "../../base/call-operation.ts";
import { promptAttachmentFields } from "../conversation/run-intent.ts";
import { NO_MODEL, type ResolveSelection } from "../providers/model-resolution.ts";

export type ContextualQuestion = {
  threadId: string;
  prompt: string;
  modelSelection: ModelSelection;
  attachments: readonly PromptAttachment[];
  /** The answer that this question follows up. */
  contextualFollowupOfRunId?: string | undefined;
};

/** Asks about a thread beside its conversation. */
export function createContextualAskService(
  bridge: WindowBridge,
  { resolveSelection }: { resolveSelection: ResolveSelection },
) {
  return {
    async ask(question: ContextualQuestion): Promise<{ runId: string; status: "streaming" | "queued" }> {
      const { threadId, prompt, modelSelection, contextualFollowupOfRunId } = question;
      const selection = await resolveSelection(modelSelection);
      // Thrown before any request, so no run exists when there is no model to ask.
      if (!selection) throw new Error(NO_MODEL);
      // The run's id is made here, but callers get the one in the answer. The id of the run
      // followed up is left out of the request when absent.
      const { runId, status } = await callOperation(bridge, "runs.contextualAsk", {
        threadId,
        runId: crypto.randomUUID(),
        prompt,
        engineId: selection.engineId,
        ...promptAttachmentFields(question),
        ...(contextualFollowupOfRunId && { contextualFollowupOfRunId }),
      });
      // Callers know two states only, so every status other than "streaming" is reported as
      // "queued".
      return { runId, status: status === "streaming" ? "streaming" : "queued" };
    },
    cancel: (runId: string) => callOperation(bridge, "runs.cancel", { runId }),
  };
}
