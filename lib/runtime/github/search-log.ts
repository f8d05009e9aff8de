import { once } from "node:events";
import { Worker } from "node:worker_threads";
import { timeLimit } from "#shared/time-limit.ts";

const CONTEXT_LINES = 4;
const MAX_MATCHES = 20;
const MAX_CHARS = 8_000;
const LEAST_CHARS = 500;
const SEARCH_LIMIT_MS = 2_000;

export type LogSearchLimits = {
  /** How many lines to give around each match. */
  context?: number | undefined;
  maxMatches?: number | undefined;
  maxChars?: number | undefined;
};

export type LogMatches = { blocks: string[]; totalMatches: number; truncated: boolean };

/**
 * The lines of a log that match, with those around them and their numbers. Null when the pattern takes too long, as some
 * do on a short line.
 */
export async function searchLog(
  log: string,
  pattern: RegExp,
  { context = CONTEXT_LINES, maxMatches = MAX_MATCHES, maxChars = MAX_CHARS }: LogSearchLimits = {},
): Promise<LogMatches | null> {
  const matches = await matchingLines(log, pattern);
  if (!matches) return null;
  const lines = log.split("\n");
  const ranges: { first: number; last: number }[] = [];
  for (const match of matches.slice(0, maxMatches)) {
    const [first, last] = [Math.max(0, match - context), Math.min(lines.length - 1, match + context)];
    const previous = ranges.at(-1);
    if (previous && first <= previous.last + 1) previous.last = last;
    else ranges.push({ first, last });
  }
  const blocks: string[] = [];
  let room = Math.max(LEAST_CHARS, maxChars);
  for (const { first, last } of ranges) {
    const block = lines
      .slice(first, last + 1)
      .map((line, index) => `${first + index + 1}: ${line}`)
      .join("\n");
    if (blocks.length > 0 && block.length > room) break;
    blocks.push(block);
    room -= block.length + 2;
  }
  const truncated = blocks.length < ranges.length || matches.length > maxMatches;
  return { blocks, totalMatches: matches.length, truncated };
}

const SEARCH = `
const { parentPort, workerData } = require("node:worker_threads");
const { log, pattern } = workerData;
parentPort.postMessage(log.split("\\n").flatMap((line, index) => (pattern.test(line) ? [index] : [])));
`;

/** Searches in a thread of its own, since nothing else can stop a pattern that runs away. */
async function matchingLines(log: string, pattern: RegExp): Promise<number[] | null> {
  const thread = new Worker(SEARCH, { eval: true, workerData: { log, pattern } });
  const { promise: isOver, resolve } = Promise.withResolvers<null>();
  // A busy machine takes its time to start a thread, which does not count.
  thread.once("online", () => timeLimit(SEARCH_LIMIT_MS).addEventListener("abort", () => resolve(null)));
  try {
    return await Promise.race([once(thread, "message").then(([found]) => found as number[]), isOver]);
  } finally {
    await thread.terminate();
  }
}
