import type { IconName } from "#kit/icons.ts";
import type { AttentionNeed } from "#shared/product/conversation.ts";
import type { ThreadAttention } from "../thread-summary.ts";

type AttentionStyle = {
  badge: string;
  status: string;
  /** Follows the thread's title. */
  toast: string;
  detail: string;
  icon: IconName;
};

const needs: Record<AttentionNeed, AttentionStyle> = {
  reply: {
    badge: "Needs answer",
    status: "Waiting on your answer",
    toast: "is waiting for your reply",
    detail: "an answer",
    icon: "i-ph-hand-palm",
  },
  action: {
    badge: "Needs action",
    status: "Waiting on a step only you can take",
    toast: "needs you to take a step",
    detail: "an action",
    icon: "i-ph-hand-pointing",
  },
  review: {
    badge: "Needs review",
    status: "Result not confirmed, check it",
    toast: "has a result to check",
    detail: "a result to check",
    icon: "i-ph-eye",
  },
};

/** The words and the icon for what a finished response still needs from the person. */
export function attentionStyle(need?: AttentionNeed | null): AttentionStyle {
  return needs[need ?? "reply"];
}

/** What a thread asks of the person, or null when it asks nothing. */
export function attentionDetail(
  attention: { kind: ThreadAttention["kind"]; need?: AttentionNeed | null | undefined } | null,
): string | null {
  switch (attention?.kind) {
    case undefined:
      return null;
    case "permission":
      return "approval";
    case "question":
      return "an answer";
    case "plan":
      return "a plan to review";
    case "response":
      return attentionStyle(attention.need).detail;
  }
}
