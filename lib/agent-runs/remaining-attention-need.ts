import type { AttentionNeed } from "#shared/product/conversation.ts";
import { responseAttentionNeed } from "./response-attention-need.ts";

/** What was decided about a thread's work since it was done. Times are ISO-8601 text, null where GitHub gave none. */
export type ResponseDecisions = {
  prDecisions: { pr_url: string; merged_at: string | null; closed_at: string | null }[];
  /** When the thread's branches were merged into the project. */
  projectMergedAt?: string[];
};

/** What a run's response still asks of the person, now that some of it may have been done. */
export function remainingResponseAttentionNeed({
  latestStatus,
  classification,
  responsePromptedAt,
  prDecisions,
  projectMergedAt = [],
}: ResponseDecisions & {
  latestStatus: string;
  classification: unknown;
  responsePromptedAt: string;
}): AttentionNeed | null {
  const need = latestStatus === "done" ? responseAttentionNeed(classification) : null;
  if (!need) return null;
  const cameSince = (time: string | null) => time !== null && time >= responsePromptedAt;
  const awaited = responseRequestedPrUrls(classification);
  const isSettled =
    awaited.length > 0
      ? awaited.every((url) => prDecisions.some((pr) => pr.pr_url === url && cameSince(pr.merged_at ?? pr.closed_at)))
      : projectMergedAt.some(cameSince) || prDecisions.some((pr) => cameSince(pr.merged_at));
  return isSettled ? null : need;
}

/** The pull requests that the person was asked to merge or close. */
export function responseRequestedPrUrls(classification: unknown): string[] {
  if (responseAttentionNeed(classification) !== "action") return [];
  const { awaitedAction, awaitedPrUrls } = classification as { awaitedAction?: unknown; awaitedPrUrls?: unknown };
  if (awaitedAction !== "pr_decision" || !Array.isArray(awaitedPrUrls)) return [];
  return [...new Set(awaitedPrUrls.filter((url) => typeof url === "string" && url !== ""))];
}
