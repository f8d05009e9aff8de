import type { TranscriptState } from "#shared/events/transcript-state.ts";
import { wasCancelled } from "../was-cancelled.ts";
import { type ActivityItem, ActivityItems } from "./activity-items.ts";
import { splitActivitySegments } from "./activity-segments.ts";
import { splitRunActivity } from "./split-activity.ts";

/** The stretches of a run, each with its answer told from the work before it. */
export const splitRun = (items: readonly ActivityItem[], state: TranscriptState) =>
  splitActivitySegments(items).map((segment) => ({
    segment,
    split: splitRunActivity(segment.items, {
      status: wasCancelled(state) ? "cancelled" : state.status,
      isCurrent: segment.isCurrent,
      beforeQuestion: segment.beforeQuestion,
      finalMessage: state.result?.finalMessage,
    }),
  }));

/** All that a run shows as its answer, as it was written. One that was stopped has its last words instead. */
export function answerOf(state: TranscriptState): string {
  const answers = splitRun(new ActivityItems().build(state), state).flatMap(({ split }) => split.answers);
  const texts = answers.flatMap((item) => (item.kind === "part" && item.part.type === "text" ? [item.part.text] : []));
  if (texts.length > 0) return texts.map((text) => text.trim()).join("\n\n");
  const last = state.parts.findLast((part) => part.type === "text");
  return state.result?.finalMessage || (last?.type === "text" ? last.text : "");
}
