/*
 * Replaces a slice of a conversation with a summary written by the model and reports the course as
 * events. A start event goes out with the expected size, then the slice is summarized in parts,
 * each prompt answered by the driver through recordedAnswer. An end event follows either way, with
 * the summary or with the reason for its absence. Only a summary that came about is also recorded,
 * as a compactionSummary.
 */
import { randomUUID } from "node:crypto";
import { type HistoryMessage, SUMMARY_PREFIX, summarizeDroppedSlice } from "#lib/ai-models/history-compression.ts";
import { parseSummary } from "../summary/parse-summary.ts";
import { summarizeInParts } from "../summary/summarize-in-parts.ts";
import { SUMMARIZER_INSTRUCTIONS } from "../summary/summary-prompt.ts";
import type { Driver, Turn } from "./driver.ts";
import { recordedAnswer } from "./recorded-answer.ts";

export type SummarizeOptions = {
  driver: Pick<Driver, "answer">;
  turn: Pick<Turn, "engineId" | "model" | "emit" | "record">;
  signal: AbortSignal;
  /** The size of the conversation before, and without the slice. */
  fromTokens: number;
  keptTokens: number;
  targetTokens: number;
  /** The model's, in tokens. */
  contextWindow: number;
  /** The oldest run that stays in the conversation as it was. */
  tailStartRunId: string;
};

/** Gives the message that takes the place of a slice of the conversation, or null when it goes without one. */
export async function summarize(slice: HistoryMessage[], options: SummarizeOptions): Promise<HistoryMessage | null> {
  const { driver, turn, signal, fromTokens, keptTokens, targetTokens, contextWindow, tailStartRunId } = options;
  const { engineId, model } = turn;
  const startedAt = performance.now();
  turn.emit({ kind: "summarization.start", data: { fromTokens, toTokens: keptTokens + targetTokens } });
  let reason: string | undefined;
  const message = await summarizeDroppedSlice({
    slice,
    targetTokens,
    onError: (failure) => {
      reason = failure;
    },
    summarize: (request) =>
      summarizeInParts({ ...request, contextWindow }, (prompt) =>
        recordedAnswer({ engineId, model, record: turn.record, role: "summarizer", signal }, prompt, () =>
          driver.answer({ instructions: SUMMARIZER_INSTRUCTIONS, prompt }, signal),
        ),
      ),
  });
  // An abort leaves by throwing here, so it is not reported as a missing summary: no end event is
  // emitted and nothing is recorded.
  signal.throwIfAborted();
  // The event and the record carry the summary without its prefix, while the returned message
  // keeps it. The size below is therefore counted from the whole message.
  const summary = message?.text.slice(SUMMARY_PREFIX.length);
  const structured = summary === undefined ? undefined : parseSummary(summary);
  // Four characters count as one token, rounded up: a message of 4,001 characters adds 1,001 to
  // keptTokens. Without a message toTokens is keptTokens alone.
  const outcome = {
    turns: slice.length,
    fromTokens,
    toTokens: keptTokens + Math.ceil((message?.text.length ?? 0) / 4),
    model,
    elapsedMs: Math.round(performance.now() - startedAt),
  };
  if (!message) turn.emit({ kind: "summarization.end", data: { ...outcome, summarized: false, reason } });
  else {
    turn.emit({ kind: "summarization.end", data: { ...outcome, summarized: true, summary, structured } });
    const payload = { tailStartRunId, text: summary, structured };
    turn.record({ kind: "compactionSummary", writeId: randomUUID(), payload });
  }
  return message;
}
