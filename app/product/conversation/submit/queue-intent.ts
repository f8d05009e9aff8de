import type { QueueIntent } from "#shared/product/conversation.ts";

/** What a prompt that waits does, in the words of its choice and of its row. */
export const queueIntentLabels: Record<QueueIntent, string> = {
  current_work: "Steer current run",
  next_task: "Next task",
};

/** Where a prompt goes: into the work that is under way where it can, unless the person wants a turn of its own. */
export function effectiveQueueIntent(requested: QueueIntent | undefined, canAddToCurrentWork: boolean): QueueIntent {
  return canAddToCurrentWork ? (requested ?? "current_work") : "next_task";
}
