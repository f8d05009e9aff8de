import type { TranscriptState } from "#shared/events/transcript-state.ts";
import type { ConversationRun } from "#shared/product/conversation.ts";

const SIDE_QUESTION = "contextual-ask";
const MOST_LISTED = 20;

/** A question of a side conversation with its answer, as far as it has come. */
export type SideTurn = { run: ConversationRun; state: TranscriptState | undefined };

export type SideQuestion = { id: string; prompt: string; status: ConversationRun["status"]; updatedAt: Date };

/** Whether a side conversation begins with this run. */
export const isSideRoot = ({ parentRunId, botSlug, contextualFollowupOfRunId }: ConversationRun): boolean =>
  parentRunId === null && botSlug === SIDE_QUESTION && contextualFollowupOfRunId === null;

/** The side conversations of a thread, the latest first. */
export function sideQuestions(runs: readonly ConversationRun[]): SideQuestion[] {
  return runs
    .filter(isSideRoot)
    .map(({ id, prompt, status, endedAt, startedAt }) => ({ id, prompt, status, updatedAt: endedAt ?? startedAt }))
    .sort((one, other) => other.updatedAt.getTime() - one.updatedAt.getTime())
    .slice(0, MOST_LISTED);
}

/** The runs of a side conversation, each after the one that it follows. */
export function sideConversation(runs: readonly ConversationRun[], rootRunId: string | null): ConversationRun[] {
  const chain: ConversationRun[] = [];
  let next = runs.find(({ id }) => id === rootRunId);
  while (next && !chain.includes(next)) {
    const { id } = next;
    chain.push(next);
    next = runs.find(({ contextualFollowupOfRunId }) => contextualFollowupOfRunId === id);
  }
  return chain;
}
