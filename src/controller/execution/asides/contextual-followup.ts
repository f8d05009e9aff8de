/*
 * Rebuilds what was said in a side conversation, so that a follow-up question can be answered with
 * it in mind. It walks back from the newest answer along the follow-up links, refuses if that
 * answer can't be continued, and then turns the questions and answers found into messages, oldest
 * first.
 */
import { renderHistoryUserMessage } from "#lib/agent-engines/history/history-messages.ts";
import type { ContextMessage } from "#lib/agent-engines/run-payload.ts";
import type { Log } from "#lib/log.ts";
import { hasEnded } from "#shared/product/run-status.ts";
import type { RunAttachments } from "../../storage/attachments.ts";
import { ContextualAskRefused } from "../../storage/runs/asides.ts";
import type { Run } from "../../storage/runs/run.ts";
import type { Runs } from "../../storage/runs/runs.ts";
import type { RunBus } from "../../streams/run-bus.ts";
import { finalMessage } from "../../streams/run-reads.ts";
import { earlierAttachments } from "../preparation/load-history.ts";

/** The most earlier turns that a follow-up is told. */
const MAX_CONTEXTUAL_FOLLOWUP_TURNS = 20;

type FollowupDeps = {
  runs: Pick<Runs, "contextualAskRows">;
  attachments: Pick<RunAttachments, "forRun">;
  bus: RunBus;
  log: Log;
};

/** What was said in a side conversation up to its newest answer. Refuses when that can't be followed up. */
export async function sideConversation(
  { runs, attachments, bus, log }: FollowupDeps,
  threadId: string,
  parentRunId: string,
): Promise<ContextMessage[]> {
  // Throws before attachments are loaded or events read, so a refusal costs just the one query.
  const turns = followedTurns(runs.contextualAskRows(threadId), parentRunId);
  // The turns are loaded side by side, yet Promise.all returns them in the order of `turns`, so
  // the conversation stays in sequence.
  const messages = await Promise.all(
    turns.map(async (run): Promise<ContextMessage[]> => {
      const asked = renderHistoryUserMessage({
        runId: run.id,
        prompt: run.intent.prompt,
        attachments: await earlierAttachments({ attachments, log }, run.id),
        embeddedImages: new Set(),
      });
      // Missing when the turn ended without a final message, for example when it was cancelled.
      // Such a turn, or one with a blank answer, adds its question alone.
      const answer = finalMessage(bus, run)?.trim();
      const said = { runId: run.id, source: "contextual-followup" };
      return [
        ...(asked ? [{ ...said, role: "user" as const, text: asked.text }] : []),
        ...(answer ? [{ ...said, role: "assistant" as const, text: answer }] : []),
      ];
    }),
  );
  return messages.flat();
}

/** The turns of one side conversation, oldest first. */
function followedTurns(questions: readonly Run[], parentRunId: string): Run[] {
  // Looks among this thread's questions alone, so a run id from another thread is not found and is
  // refused.
  const find = (id: string | null) => questions.find((run) => run.id === id);
  const parent = find(parentRunId);
  if (!parent) throw new ContextualAskRefused("Contextual question not found.");
  if (!hasEnded(parent.status))
    throw new ContextualAskRefused("Wait for the current contextual answer before following up.");
  // Just the newest answer can be followed up. This keeps a side conversation a single line
  // without branches.
  if (questions.some((run) => run.contextualFollowupOfRunId === parentRunId))
    throw new ContextualAskRefused(
      "This contextual conversation already has a newer follow-up. Refresh and continue from the latest answer.",
    );
  const turns = [parent];
  // Stops at the first question or at the limit. Following up turn 25 collects turns 25 back to 6,
  // which is 20, and the five oldest are left out without a refusal.
  while (turns[0]!.contextualFollowupOfRunId && turns.length < MAX_CONTEXTUAL_FOLLOWUP_TURNS) {
    const before = find(turns[0]!.contextualFollowupOfRunId);
    // Refuses a link to a question that is gone, and one that leads back to a turn already
    // collected, which would otherwise repeat turns up to the limit.
    if (!before || turns.includes(before))
      throw new ContextualAskRefused("This contextual conversation cannot be continued.");
    // Put in front, so that `turns[0]` is the oldest turn so far and the loop goes on from there.
    turns.unshift(before);
  }
  return turns;
}
