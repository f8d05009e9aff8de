import { type HistoryMessage, SUMMARY_PREFIX, SUMMARY_SOURCE } from "#lib/ai-models/history-compression.ts";
import { cutText } from "#shared/cut-text.ts";
import { estimateTokens } from "#shared/product/token-estimate.ts";
import { resolveSummaryBudget } from "../api/summary-reflect.ts";
import { SUMMARIZER_INSTRUCTIONS, type SummaryRequest, summaryPrompt } from "./summary-prompt.ts";

/** Of a model whose provider tells no context: each of those takes more than this. */
export const LEAST_CONTEXT_WINDOW = 128_000;
/** How much of its context one request may fill: a provider counts more tokens than the estimate in some texts. */
const FOLD_CONTEXT_FILL = 0.8;
/** Shorter pieces say nothing. */
const SHORTEST_PIECE = 1_000;
/** A summary grows before it is rewritten, and a model may count more tokens in it than the estimate does. */
const SUMMARY_MARGIN = 1.5;
/** The most of a small model's context that is kept free for a summary of full length. */
const SUMMARY_SHARE = 0.25;

type PartsRequest = SummaryRequest & {
  /** In tokens. */
  contextWindow: number;
};

/** The history does not go into the model at all. */
export class HistoryDoesNotFit extends Error {
  constructor() {
    super("The history does not fit into the model's context.");
  }
}

/** How long an answer may become that is to have about so many tokens, and to carry over the summary before it. */
export function foldOutputTokens(contextWindow: number, targetTokens: number): number {
  const summary = Math.min(SUMMARY_MARGIN * resolveSummaryBudget().maxTokens, SUMMARY_SHARE * contextWindow);
  return Math.ceil(Math.max(1_000, 2 * targetTokens, summary));
}

/** What a request may take up in a model's context, in estimated tokens. */
export function foldInputTokens(contextWindow: number, targetTokens: number): number {
  return Math.floor((contextWindow - foldOutputTokens(contextWindow, targetTokens)) * FOLD_CONTEXT_FILL);
}

/**
 * Has a slice of a conversation summarized that may be longer than the model's context: part after part, each together
 * with the summary of those before it.
 */
export async function summarizeInParts(
  request: PartsRequest,
  ask: (prompt: string, messageCount: number) => Promise<string>,
): Promise<string> {
  const { targetTokens } = request;
  let running = "";
  for (const part of foldParts(request)) {
    const slice = running ? [summaryMessage(running), ...part] : part;
    const answer = (await ask(summaryPrompt({ slice, targetTokens }), part.length)).trim();
    if (!answer) return "";
    running = answer.startsWith(SUMMARY_PREFIX) ? answer.slice(SUMMARY_PREFIX.length) : answer;
  }
  return running;
}

/** Cuts a slice so that each part goes into the model beside the summary of those before it. */
export function foldParts({ slice, targetTokens, contextWindow }: PartsRequest): HistoryMessage[][] {
  const budget = foldInputTokens(contextWindow, targetTokens);
  const cost = (messages: HistoryMessage[]) =>
    estimateTokens(SUMMARIZER_INSTRUCTIONS) + estimateTokens(summaryPrompt({ slice: messages, targetTokens }));
  if (cost([...slice]) <= budget) return [[...slice]];

  // The longest summary that a part can leave for the next.
  const room = summaryMessage("x".repeat(4 * foldOutputTokens(contextWindow, targetTokens)));
  const longest = 4 * (budget - cost([room, { role: "assistant", text: "" }]) - 1);
  if (longest < SHORTEST_PIECE) throw new HistoryDoesNotFit();
  const parts: HistoryMessage[][] = [[]];
  for (const message of slice.flatMap((whole) => pieces(whole, longest))) {
    const part = parts.at(-1)!;
    const candidate = [...part, message];
    if (cost(parts.length > 1 ? [room, ...candidate] : candidate) <= budget) part.push(message);
    else parts.push([message]);
  }
  return parts.filter((part) => part.length > 0);
}

/** A run can say and do more than a small model takes at a time. */
function pieces(message: HistoryMessage, longest: number): HistoryMessage[] {
  const { text, ...rest } = message;
  if (text.length <= longest) return [message];
  const cut: HistoryMessage[] = [];
  for (let at = 0; at < text.length; at += cut.at(-1)!.text.length)
    cut.push({ ...rest, text: cutText(text.slice(at), longest) });
  return cut;
}

const summaryMessage = (summary: string): HistoryMessage => ({
  role: "user",
  text: SUMMARY_PREFIX + summary,
  source: SUMMARY_SOURCE,
});
