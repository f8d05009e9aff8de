import { deepTestPromptForModel } from "#lib/agent-runs/payload/deep-test-prompt.ts";
import { parseGoalSlashCommand } from "#lib/goals/slash-command.ts";
import type { ConversationRun } from "#shared/product/conversation.ts";
import type { SteeringItem } from "../conversation/submit/pending-steering.ts";

/** Says of each message for a run at work, in their order, what it waits for or why it was not sent. */
export function steeringNotes(
  working: Pick<ConversationRun, "engineId">,
  items: readonly SteeringItem[],
): (string | null)[] {
  let isHeldUp = false;
  return items.map((item) => {
    if (item.status !== "waiting") return item.status === "sending" ? "Sending…" : item.error;
    // A command has a turn of its own in any case, so it holds nobody up.
    const isCommand =
      parseGoalSlashCommand(item.prompt) !== null || deepTestPromptForModel(item.prompt) !== item.prompt;
    if (!isCommand) isHeldUp ||= !canJoin(item, working);
    return isCommand || isHeldUp ? "Waiting for this work to end" : "Waiting for the next step";
  });
}

/** A run at work takes in words and pictures that were meant for its model. */
function canJoin({ engineId, attachments }: SteeringItem, working: Pick<ConversationRun, "engineId">): boolean {
  const isForAnother = engineId !== "" && working.engineId !== "" && engineId !== working.engineId;
  return !isForAnother && attachments.every(({ mediaType }) => /^image\/(?!svg)/i.test(mediaType));
}
