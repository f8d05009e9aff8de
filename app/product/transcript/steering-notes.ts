import { needsOwnTurn } from "#lib/agent-runs/own-turn-commands.ts";
import { isPicture } from "#shared/product/is-picture.ts";
import type { SteeringItem } from "../conversation/submit/pending-steering.ts";

/** Says of each message for a run at work, in their order, what it waits for or why it was not sent. */
export function steeringNotes(items: readonly SteeringItem[]): (string | null)[] {
  let isHeldUp = false;
  return items.map((item) => {
    if (item.status !== "waiting") return item.status === "sending" ? "Sending…" : item.error;
    // A command has a turn of its own in any case, so it holds nobody up.
    const isCommand = needsOwnTurn(item.prompt);
    // A run at work takes in words and pictures.
    if (!isCommand) isHeldUp ||= !item.attachments.every(({ mediaType }) => isPicture(mediaType));
    return isCommand || isHeldUp ? "Waiting for this work to end" : "Waiting for the next step";
  });
}
