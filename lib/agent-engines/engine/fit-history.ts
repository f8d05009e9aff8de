import { estimateMessageTokens, forcedHeadCount } from "#lib/ai-models/history-compression.ts";
import type { ContextMessage } from "../run-payload.ts";
import type { Turn } from "./driver.ts";
import { type SummarizeOptions, summarize } from "./summarize.ts";

const SUMMARY_TOKENS = 500;

export type FittedHistory = {
  history: ContextMessage[];
  /** What no longer stands in it, and whether a summary does instead. */
  folded: ContextMessage[];
  isSummarized: boolean;
};

type FitOptions = Pick<SummarizeOptions, "contextWindow" | "driver" | "signal"> & {
  turn: Turn;
  /** What the history may take, in estimated tokens. */
  longest: number;
};

/** Has the turns summarized that no longer fit into the thread's history. Without a summary they are dropped. */
export async function fitHistory(whole: ContextMessage[], { longest, ...options }: FitOptions): Promise<FittedHistory> {
  const count = foldedCount(whole, longest);
  const [folded, history] = [whole.slice(0, count), whole.slice(count)];
  if (count === 0) return { history, folded, isSummarized: false };
  const keptTokens = tokensOf(history);
  const summary = await summarize(folded, {
    ...options,
    fromTokens: keptTokens + tokensOf(folded),
    keptTokens,
    targetTokens: SUMMARY_TOKENS,
    tailStartRunId: history.find(({ runId }) => runId)?.runId ?? options.turn.runId,
  });
  return { history: summary ? [summary, ...history] : history, folded, isSummarized: summary !== null };
}

function foldedCount(whole: ContextMessage[], longest: number): number {
  let count = forcedHeadCount(whole);
  let tokens = tokensOf(whole.slice(count));
  if (tokens <= longest) return count;
  // To the half, or each prompt from now on would have to wait for a summary.
  while (tokens > longest / 2) tokens -= estimateMessageTokens(whole[count++]!);
  return count;
}

const tokensOf = (messages: ContextMessage[]) =>
  messages.reduce((sum, message) => sum + estimateMessageTokens(message), 0);
