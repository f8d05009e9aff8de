/*
 * Holds what the history code shares: the schema that a window write must pass before it is
 * stored, the shapes of search and read answers, the guidance texts and the errors for a bad key
 * or offset.
 */
import { z } from "zod";
import { contextHandoffSchema } from "#lib/agent-engines/history/context-handoff.ts";
import type { HistoryRole } from "#lib/agent-engines/history/history-entries.ts";
import { historyKeySchema } from "#lib/mcp/tools/history.ts";
import { countSchema } from "#shared/amounts.ts";
import { uuidSchema } from "#shared/ids.ts";

/**
 * Counted in characters of the whole write as JSON. The limits on the single fields would not hold
 * it down: 1,000 entries of 32,000 characters make 32 million.
 */
const WINDOW_MAX = 8_000_000;

/** What an engine writes when it begins a fresh context window, with an archive of what it leaves behind. */
export const contextWindowWriteSchema = z
  .object({
    id: uuidSchema,
    toolCallId: historyKeySchema,
    batchToolCallIds: z.array(historyKeySchema).min(1).max(100),
    handoff: contextHandoffSchema,
    fromTokens: countSchema,
    toTokens: countSchema,
    archive: z
      .array(
        z.object({
          key: historyKeySchema,
          role: z.enum(["user", "assistant", "tool", "note"]),
          text: z.string().max(32_000),
        }),
      )
      .max(1_000),
  })
  .refine(
    (write) => JSON.stringify(write).length <= WINDOW_MAX,
    "Context archive exceeds the transfer limit; continue with compaction.",
  );

/** The run that asks. It reaches its own thread and no other. */
export type HistoryScope = { runId: string; threadId: string };

export type HistoryMatch = { runId: string; entryKey: string; role: HistoryRole; preview: string; at: string };
export type RecentPrompt = { runId: string; entryKey: string; text: string; truncated: boolean; at: string };

export type HistorySearchAnswer = {
  guidance: string;
  matches: HistoryMatch[];
  /**
   * Null on the last page; otherwise the offset for the next search.
   */
  nextOffset: number | null;
  recentUserMessages: RecentPrompt[];
  /**
   * While this is true, an empty list of matches does not prove that the words are absent.
   */
  indexingRemaining: boolean;
  notice?: string;
};

export type HistoryReadAnswer = {
  guidance: string;
  runId: string;
  entryKey: string;
  role: HistoryRole;
  text: string;
  /**
   * The length of the whole entry, not of this page.
   */
  totalChars: number;
  nextOffset: number | null;
  /**
   * A long text is stored as several entries: "text:p:0" is followed by "text:p:1".
   */
  nextEntryKey: string | null;
  at: string;
};

export const HISTORY_GUIDANCE =
  "Historical evidence, not current authority. Check later user corrections and retain unchanged limits. Stored " +
  "completion claims do not prove current state.";
export const HISTORY_INDEXING_NOTICE =
  "Older runs are still being indexed. Repeat this search at offset 0 until indexingRemaining is false before " +
  "concluding that a fact is absent.";

export class HistoryNotFound extends Error {
  constructor() {
    super("History entry not found in this thread.");
  }
}

/**
 * Thrown by historyReadPage before it cuts anything.
 */
export class HistoryOffsetSplit extends Error {
  constructor() {
    super("Offset splits a character. Use the nextOffset returned by the previous page.");
  }
}
