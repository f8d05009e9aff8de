import type { AttentionNeed } from "#shared/product/conversation.ts";

/** What a finished response still asks of the person, by its stored classification. */
export function responseAttentionNeed(classification: unknown): AttentionNeed | null {
  const { failed, requestFulfilled, dismissedAt, disposition, awaitedAction } = membersOf(classification);
  if (failed === true || requestFulfilled === true || typeof dismissedAt === "string") return null;
  if (disposition === "awaiting_user") return awaitedAction === "pr_decision" ? "action" : "reply";
  if (disposition === "awaiting_action") return "action";
  return disposition === "needs_review" ? "review" : null;
}

/** That need in a few words, when there is one and the classification has words for it. */
export function responseAttentionSummary(classification: unknown): string | null {
  const { summary } = membersOf(classification);
  return (responseAttentionNeed(classification) && typeof summary === "string" && summary.trim()) || null;
}

/** Whether a finished run's message still has to be classified. */
export function responseClassificationPending(classification: unknown, finalMessage: string | null): boolean {
  return classification === null && Boolean(finalMessage?.trim());
}

function membersOf(classification: unknown): Record<string, unknown> {
  return typeof classification === "object" ? { ...classification } : {};
}
