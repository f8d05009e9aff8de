import type { OperationRequest } from "#ipc/operations.ts";
import type { RunIntent } from "#ipc/runs.ts";
import type { QueueIntent } from "#shared/product/conversation.ts";
import type { ManualModelSelection } from "#shared/product/model-selection.ts";
import type { PromptAttachment } from "#shared/product/prompt-attachments.ts";
import type { ThreadRunSettingsInput } from "#shared/product/run-settings.ts";
import type { ThreadModeSetting } from "#shared/product/thread-vocabulary.ts";

/** A prompt as a composer hands it over. */
export type ComposerPrompt = {
  text: string;
  attachments?: readonly PromptAttachment[] | undefined;
  /** Absent keeps the thread's run settings, null clears them. */
  runSettings?: ThreadRunSettingsInput | null | undefined;
  /** What wrote the prompt, when the person did not. */
  promptOrigin?: string | undefined;
};

export type IntentChoices = {
  selection: ManualModelSelection;
  /** Null leaves the mode to the thread, as follow-ups do. */
  mode: ThreadModeSetting | null;
  queueIntent?: QueueIntent | undefined;
};

/** What a prompt asks of a run. */
export function buildRunIntent({ text }: ComposerPrompt, { selection, mode, queueIntent }: IntentChoices): RunIntent {
  const { engineId, reasoningLevel, speed } = selection;
  return {
    prompt: text,
    engineId,
    ...(mode && { mode }),
    ...(queueIntent && { queueIntent }),
    ...(reasoningLevel && { reasoningLevel }),
    ...(speed === "fast" && { speed }),
  };
}

/** The request's files; a prompt without files leaves the field out, since an empty list is refused. */
export function promptAttachmentFields({ attachments = [] }: Pick<ComposerPrompt, "attachments">): {
  attachments?: PromptAttachment[];
} {
  if (attachments.length === 0) return {};
  return {
    attachments: attachments.map(({ filename, mediaType, byteSize, url }) => ({ filename, mediaType, byteSize, url })),
  };
}

export function promptSettingsFields({
  runSettings,
}: ComposerPrompt): Pick<OperationRequest<"runs.submit">, "runSettings"> {
  return runSettings === undefined ? {} : { runSettings };
}
