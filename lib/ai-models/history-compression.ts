import { estimateTokens } from "#shared/product/token-estimate.ts";

/** Begins the message that stands for earlier turns. */
export const SUMMARY_PREFIX = "[earlier in conversation, summarized]\n";
/** Marks that message. */
export const SUMMARY_SOURCE = "compaction-summary";
/** Marks the messages of turns that no longer fit into a thread's history. */
export const HISTORY_OVERFLOW_SOURCE = "thread-history-overflow";

const SUMMARY_TOKENS = 500;
/** What a message costs besides its text. */
const MESSAGE_TOKENS = 4;

export type HistoryMessage = { role: "user" | "assistant"; text: string; source?: string | undefined };

export function estimateMessageTokens({ text }: { text: string }): number {
  return MESSAGE_TOKENS + estimateTokens(text);
}

/** How many messages at the head must be kept: all up to the last one that did not fit, for they are to be summarized. */
export function forcedHeadCount(messages: readonly { source?: string | undefined }[]): number {
  return messages.findLastIndex(({ source }) => source === HISTORY_OVERFLOW_SOURCE) + 1;
}

/** The message that stands for dropped ones, or null when there is none or no summary could be had. Never fails. */
export async function summarizeDroppedSlice<Message extends HistoryMessage>({
  slice,
  summarize,
  targetTokens = SUMMARY_TOKENS,
  onError,
}: {
  slice: readonly Message[];
  summarize(request: { slice: readonly Message[]; targetTokens: number }): Promise<string>;
  targetTokens?: number | undefined;
  onError(reason: string): void;
}): Promise<(HistoryMessage & { source: string }) | null> {
  if (slice.length === 0) return null;
  try {
    const summary = (await summarize({ slice, targetTokens })).trim();
    if (summary) return { role: "user", text: SUMMARY_PREFIX + summary, source: SUMMARY_SOURCE };
    onError("summarizer returned an empty summary");
  } catch (error) {
    onError(`summarizer error: ${error instanceof Error ? error.message : error}`);
  }
  return null;
}
