/** What stands in for the earlier turns of a thread, in the place of their words. */
const SUMMARIES = new Set(["compaction-summary", "thread-history", "history-fold", "thread-recap"]);

export const isSummarySource = (source: string): boolean => SUMMARIES.has(source);

/** Tokens are a little more than four characters each, in most languages that people write prompts in. */
export const estimatedTokens = (text: string): number => Math.ceil(text.length / 4);

/** What a summary says that the thread is after. */
export function summaryGoal(markdown: string): string | null {
  const [, section] = /^#{1,6}[ \t]+goal[ \t]*\r?\n([\s\S]*?)(?=^#{1,6}[ \t]|$(?![\s\S]))/im.exec(markdown) ?? [];
  const line = section?.split("\n").find((text) => text.trim());
  return line?.replace(/^\s*[-*]\s+/, "").trim() || null;
}
