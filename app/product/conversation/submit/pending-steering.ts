import type { InjectedPrompt } from "#shared/events/messages.ts";
import type { ConversationRun } from "#shared/product/conversation.ts";
import type { PendingFollowup } from "./followup-submission.ts";

/** A message for the working run that has not reached it yet. */
export type SteeringItem = Pick<ConversationRun, "prompt" | "attachments" | "author"> & {
  /** Null until the controller has answered. */
  id: string | null;
  status: "waiting" | PendingFollowup["status"];
  cancelling: boolean;
  error: string | null;
};

type PendingSteeringOptions = {
  runId: string;
  activeRunId: string | null;
  queuedRuns: readonly ConversationRun[];
  /** What the run has taken in already. */
  injectedPrompts: readonly InjectedPrompt[];
  cancellingRunIds: ReadonlySet<string>;
  followup: PendingFollowup | null;
};

/** The same each time, so that no run is drawn again for messages that it does not have. */
const NONE: readonly SteeringItem[] = [];

/** The messages that wait for a run, in the order in which it takes them. */
export function pendingSteeringForRun(options: PendingSteeringOptions): readonly SteeringItem[] {
  const { runId, activeRunId, queuedRuns, injectedPrompts, cancellingRunIds, followup } = options;
  if (runId !== activeRunId) return NONE;
  const isTaken = (id: string) => injectedPrompts.some((prompt) => prompt.runId === id);
  const waiting = queuedRuns.filter(({ id, queueIntent }) => queueIntent === "current_work" && !isTaken(id));
  const items = waiting.map(
    ({ id, prompt, attachments, author }): SteeringItem => ({
      id,
      prompt,
      attachments,
      author,
      status: "waiting",
      cancelling: cancellingRunIds.has(id),
      error: null,
    }),
  );
  if (followup?.targetRunId === runId && !isTaken(followup.runId) && !waiting.some(({ id }) => id === followup.runId)) {
    const { queryId, prompt, status, error } = followup;
    const sent = { prompt: prompt.text, attachments: [], author: null };
    items.push({ ...sent, id: queryId, status, cancelling: false, error });
  }
  return items;
}
