import { estimateMessageTokens, forcedHeadCount } from "#lib/ai-models/history-compression.ts";
import type { ContextMessage } from "../run-payload.ts";
import { type SummarizeOptions, summarize } from "./summarize.ts";

const SUMMARY_TOKENS = 500;

export type FittedHistory = {
  history: ContextMessage[];
  /** What no longer stands in it, and whether a summary does instead. */
  folded: ContextMessage[];
  isSummarized: boolean;
};

/** Has the turns summarized that no longer fit into the thread's history. Without a summary they are dropped. */
export async function fitHistory(
  whole: ContextMessage[],
  options: Pick<SummarizeOptions, "contextWindow" | "driver" | "signal" | "turn">,
): Promise<FittedHistory> {
  const count = forcedHeadCount(whole);
  const [folded, history] = [whole.slice(0, count), whole.slice(count)];
  if (count === 0) return { history, folded, isSummarized: false };
  const keptTokens = tokensOf(history);
  const summary = await summarize(folded, {
    ...options,
    fromTokens: keptTokens + tokensOf(folded),
    keptTokens,
    targetTokens: SUMMARY_TOKENS,
    tailStartRunId: history.find(({ runId }) => runId)?.runId ?? null,
  });
  return { history: summary ? [summary, ...history] : history, folded, isSummarized: summary !== null };
}

const tokensOf = (messages: ContextMessage[]) =>
  messages.reduce((sum, message) => sum + estimateMessageTokens(message), 0);
