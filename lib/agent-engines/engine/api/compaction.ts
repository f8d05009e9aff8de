import type { ModelMessage } from "ai";
import type { HistoryMessage } from "#lib/ai-models/history-compression.ts";
import { cutText } from "#shared/cut-text.ts";
import { estimateTokens } from "#shared/product/token-estimate.ts";
import { type SummarizeOptions, summarize } from "../summarize.ts";
import { runOf } from "./conversation.ts";

/** The share of the budget that stays as it was, from the end of the conversation. */
const KEPT_SHARE = 0.4;
const SUMMARY_TOKENS = 1_500;
/** What a summary needs to know of a tool's arguments or of its result. */
const MAX_TOOL_TEXT = 2_000;
/** About what a picture costs. Its data says nothing of that. */
const IMAGE_TOKENS = 1_500;

/** About how many tokens these messages take. */
export function estimateSize(messages: readonly ModelMessage[]): number {
  let images = 0;
  const text = JSON.stringify(messages, (_, value) => {
    if (value?.type !== "file" && value?.type !== "image") return value;
    images++;
    return undefined;
  });
  return estimateTokens(text) + images * IMAGE_TOKENS;
}

export type CompactOptions = Omit<SummarizeOptions, "keptTokens" | "targetTokens" | "tailStartRunId"> & {
  inputBudget: number;
  runId: string;
};

/** Puts a summary in the place of the older part of a conversation that has become too long for its model. */
export async function compact(messages: ModelMessage[], options: CompactOptions): Promise<void> {
  const { inputBudget, runId } = options;
  // The provider may count more than the estimate does, and something has to go.
  const start = tailStart(messages, Math.min(inputBudget * KEPT_SHARE, estimateSize(messages) / 2));
  const [older, tail] = [messages.slice(0, start), messages.slice(start)];
  // What the person asked stays in their words.
  const asked = older.filter((message) => runOf(message) === runId);
  const slice = older.filter((message) => !asked.includes(message)).flatMap(toHistoryMessage);
  if (slice.length === 0) return;
  const summary = await summarize(slice, {
    ...options,
    keptTokens: estimateSize([...asked, ...tail]),
    targetTokens: SUMMARY_TOKENS,
    tailStartRunId: tail.map(runOf).find((id) => id) ?? runId,
  });
  const text = summary?.text ?? "[The earlier part of this conversation did not fit any more and is gone.]";
  messages.splice(0, start, { role: "user", content: text }, ...asked);
}

/** Where the newest messages begin that fit. The results of tools stay with the calls, and the latest answer stays. */
function tailStart(messages: readonly ModelMessage[], budget: number): number {
  const latest = messages.findLastIndex(({ role }) => role === "assistant");
  let start = messages.length;
  for (let size = 0; start > 0; start--) {
    size += estimateSize([messages[start - 1]!]);
    if (size > budget && start <= latest) break;
  }
  while (messages[start]?.role === "tool") start++;
  return start;
}

function toHistoryMessage({ role, content }: ModelMessage): HistoryMessage[] {
  const text =
    typeof content === "string"
      ? content
      : content
          .flatMap((part) => {
            if (part.type === "text") return part.text;
            if (part.type === "tool-call")
              return `[called ${part.toolName} ${cutText(JSON.stringify(part.input), MAX_TOOL_TEXT)}]`;
            if (part.type === "tool-result")
              return `[${part.toolName} gave ${cutText(JSON.stringify(part.output), MAX_TOOL_TEXT)}]`;
            return [];
          })
          .join("\n");
  return text ? [{ role: role === "user" ? "user" : "assistant", text }] : [];
}
