import type { QueueIntent } from "#shared/product/conversation.ts";

/** Where a prompt goes: into the work that is under way where it can, unless the person wants a turn of its own. */
export function effectiveQueueIntent(requested: QueueIntent | undefined, canAddToCurrentWork: boolean): QueueIntent {
  return canAddToCurrentWork ? (requested ?? "current_work") : "next_task";
}
