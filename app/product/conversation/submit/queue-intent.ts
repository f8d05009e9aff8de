import { needsOwnTurn } from "#lib/agent-runs/own-turn-commands.ts";
import type { ConversationRun, QueueIntent } from "#shared/product/conversation.ts";
import { isPicture } from "#shared/product/is-picture.ts";
import type { ModelSelection } from "#shared/product/model-selection.ts";
import type { ThreadModeSetting } from "#shared/product/thread-vocabulary.ts";

/** What a prompt that waits does, in the words of its choice and of its row. */
export const queueIntentLabels: Record<QueueIntent, string> = {
  current_work: "Steer current run",
  next_task: "Next task",
};

/** What is written while an agent waits for an answer can be that too. */
export type SendAs = QueueIntent | "answer";

export const sendAsLabels: Record<SendAs, string> = { answer: "Answer the question", ...queueIntentLabels };

type Steering = {
  text: string;
  mediaTypes: readonly string[];
  /** Whether the model at work takes pictures. */
  seesPictures: boolean;
};

/** Whether a run at work could take the prompt into its turn: it reads words and pictures, but neither commands nor files. */
export function canSteer({ text, mediaTypes, seesPictures }: Steering): boolean {
  return text.trim() !== "" && !needsOwnTurn(text) && mediaTypes.every((type) => seesPictures && isPicture(type));
}

/** Where a prompt goes: into the work that is under way where it can, unless the person wants a turn of its own. */
export function effectiveQueueIntent(requested: QueueIntent | undefined, canAddToCurrentWork: boolean): QueueIntent {
  return canAddToCurrentWork ? (requested ?? "current_work") : "next_task";
}

/**
 * Where a prompt goes unless the person says: what is meant for another model than the one at work, or for another mode,
 * must not reach that. A run that may change files would do so for a mere question.
 */
export function usualQueueIntent(
  working: Pick<ConversationRun, "engineId" | "mode">,
  selection: ModelSelection,
  modeSetting: ThreadModeSetting,
): QueueIntent {
  const isForAnother = selection.kind === "model" && working.engineId !== "" && selection.engineId !== working.engineId;
  const mode = modeSetting === "auto" ? "implementing" : modeSetting;
  return isForAnother || mode !== working.mode ? "next_task" : "current_work";
}
