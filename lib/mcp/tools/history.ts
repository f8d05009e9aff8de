/*
 * Declares the tools that let an agent look up earlier turns of its thread. A search gives the
 * `runId` and `entryKey` with which an entry is then read, and both tools page by offset.
 */
import { z } from "zod";
import { uuidSchema } from "#shared/ids.ts";
import type { ThreadTool } from "./tool.ts";

/**
 * Not trimmed: a key must come back exactly as it was given.
 */
export const historyKeySchema = z.string().min(1).max(240);

/**
 * The minimum of two characters counts after trimming, so " a " is refused.
 */
export const historySearchInput = z.object({
  query: z.string().trim().min(2).max(300).describe("Words that the entry is likely to hold."),
  offset: z.int().min(0).max(100_000).default(0).describe("The `nextOffset` of the page before."),
});

/**
 * Leaving out `offset` and `maxChars` starts at 0 with up to 4,000 characters. A `maxChars` of 100
 * or 9,000 is refused, not adjusted.
 */
export const historyReadInput = z.object({
  runId: uuidSchema,
  entryKey: historyKeySchema,
  offset: z.int().min(0).max(100_000_000).default(0).describe("The `nextOffset` of the page before."),
  maxChars: z.int().min(200).max(8_000).default(4_000),
});

export const historyTools = {
  history_search: {
    description:
      "Searches everything that was said and done in earlier turns of this thread, complete tool results and attached texts included. It also gives the person's latest prompts. Read a match in full with `history_read`.",
    input: historySearchInput,
    route: "POST /api/thread-mcp/history-search",
    changes: "nothing",
  },
  history_read: {
    description:
      "Reads one entry of this thread's history, named by the `runId` and `entryKey` of a search result or of a note about a shortened result. Go on with `nextOffset`, then with `nextEntryKey`, until both are null.",
    input: historyReadInput,
    route: "POST /api/thread-mcp/history-read",
    changes: "nothing",
  },
} satisfies Record<string, ThreadTool>;
