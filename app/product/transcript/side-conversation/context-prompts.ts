import { ref, shallowRef } from "vue";
import { toast } from "#kit/toast.ts";
import type { ModelSelection } from "#shared/product/model-selection.ts";
import type { PromptAttachment } from "#shared/product/prompt-attachments.ts";
import { dataUrlOf } from "../../conversation/composer/input/prompt-files.ts";
import { failureMessage } from "../../shell/base/status/failure-message.ts";
import type { ComposerPrompt } from "../../shell/services/conversation/run-intent.ts";
import type { ContextualQuestion } from "../../shell/services/threads/contextual-ask.ts";

/** A question or a wish about something that the person looks at. */
export type ContextPrompt = {
  /** Answered beside the thread, or taken into its work. */
  action: "ask" | "apply";
  prompt: string;
  contextLabel?: string | undefined;
  contextMarkdown?: string | undefined;
  attachments?: readonly PromptAttachment[] | undefined;
  /** Files that still have to be read. */
  files?: readonly File[] | undefined;
  runSettings?: ComposerPrompt["runSettings"];
  modelSelection?: ModelSelection | undefined;
  /** The answer that this one follows. */
  contextualFollowupOfRunId?: string | undefined;
};

export type ContextualService = {
  ask(question: ContextualQuestion): Promise<{ runId: string; status: "streaming" | "queued" }>;
  cancel(runId: string): Promise<unknown>;
};

type ContextPromptsOptions = {
  threadId: string;
  service: ContextualService | undefined;
  /** The model with which the thread goes on. */
  modelSelection(): ModelSelection;
  /** Sends a prompt to the thread itself. */
  submitFollowup(prompt: ComposerPrompt): Promise<boolean>;
  refreshThread(): Promise<unknown>;
};

const UNAVAILABLE = "By the way questions are unavailable.";

export const contextPromptText = ({ prompt, contextLabel, contextMarkdown }: ContextPrompt): string =>
  [prompt.trim(), contextMarkdown && [contextLabel, contextMarkdown].filter(Boolean).join(":\n\n")]
    .filter(Boolean)
    .join("\n\n");

/** Takes questions beside a thread one after another, in the order in which they were asked. */
export function useContextPrompts(options: ContextPromptsOptions) {
  const { threadId, service, submitFollowup, refreshThread } = options;
  const busy = ref(false);
  const askedRunId = ref<string | null>(null);
  const askedStatus = ref<"streaming" | "queued" | null>(null);
  const cancellingRunIds = shallowRef<ReadonlySet<string>>(new Set());
  let last: Promise<unknown> = Promise.resolve();

  function reset(): void {
    askedRunId.value = null;
    askedStatus.value = null;
  }

  async function refresh(): Promise<void> {
    try {
      await refreshThread();
    } catch {
      toast.warning("Submitted, but the conversation could not refresh yet. It will update automatically.");
    }
  }

  async function take(request: ContextPrompt, modelSelection: ModelSelection): Promise<string | null> {
    const read = await Promise.all(
      (request.files ?? []).map(async (file) => ({
        filename: file.name,
        mediaType: file.type,
        byteSize: file.size,
        url: await dataUrlOf(file),
      })),
    );
    const attachments = [...(request.attachments ?? []), ...read];
    const text = contextPromptText(request);
    const { action, runSettings, contextualFollowupOfRunId } = request;
    if (action === "apply") {
      const isTaken = await submitFollowup({ text, attachments, ...(runSettings !== undefined && { runSettings }) });
      // Whoever asked still has the words, and must not let go of them.
      if (!isTaken) throw new Error();
      return null;
    }
    if (!contextualFollowupOfRunId) reset();
    if (!service) throw new Error(UNAVAILABLE);
    const asked = await service.ask({
      threadId,
      prompt: text,
      modelSelection,
      attachments,
      ...(contextualFollowupOfRunId && { contextualFollowupOfRunId }),
    });
    if (!contextualFollowupOfRunId) {
      askedRunId.value = asked.runId;
      askedStatus.value = asked.status;
    }
    await refresh();
    return asked.runId;
  }

  return {
    busy,
    askedRunId,
    /** As it was when the question was taken; the thread's runs know it better once they have it. */
    askedStatus,
    cancellingRunIds,
    reset,
    /** Answers the run that answers, or null when there is none. */
    submit(request: ContextPrompt, onError: (message: string) => void = () => {}): Promise<string | null> {
      const modelSelection = { ...(request.modelSelection ?? options.modelSelection()) };
      const taken = last.then(async () => {
        busy.value = true;
        try {
          return await take(request, modelSelection);
        } catch (reason) {
          const message = failureMessage(reason, "Could not submit contextual prompt");
          onError(message);
          toast.error(message);
          return null;
        } finally {
          busy.value = false;
        }
      });
      last = taken;
      return taken;
    },
    async cancel(runId: string | null): Promise<void> {
      if (!runId || cancellingRunIds.value.has(runId)) return;
      cancellingRunIds.value = new Set([...cancellingRunIds.value, runId]);
      try {
        if (!service) throw new Error(UNAVAILABLE);
        await service.cancel(runId);
        await refreshThread();
      } catch (reason) {
        toast.error(failureMessage(reason, "Could not cancel answer"));
      } finally {
        cancellingRunIds.value = new Set([...cancellingRunIds.value].filter((id) => id !== runId));
      }
    },
  };
}
