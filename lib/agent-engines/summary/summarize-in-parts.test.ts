/*
 * Checks how a long history is cut into parts and folded into one summary, with a function in the
 * model's place that records its prompts.
 */
import { expect, test } from "vitest";
import type { HistoryMessage } from "#lib/ai-models/history-compression.ts";
import { estimateTokens } from "#shared/product/token-estimate.ts";
import { foldParts, HistoryDoesNotFit, summarizeInParts } from "./summarize-in-parts.ts";

const CONTEXT = 32_768;
const message = (letter: string, length: number): HistoryMessage => ({
  role: "assistant",
  text: letter.repeat(length),
});

test("a history longer than the model's context is summarized part by part, each with the summary before it", async () => {
  // At four characters a token, "a" and "b" take about 15,000 tokens each. The budget is at most
  // (32,768 - 1,000) * 0.8 = 25,414, so they cannot share a part, and "c" has to be cut into
  // pieces.
  const slice = [message("a", 60_000), message("b", 60_000), message("c", 250_000), message("d", 10)];
  const prompts: string[] = [];
  const counts: number[] = [];
  const summary = await summarizeInParts(
    { slice, targetTokens: 500, contextWindow: CONTEXT },
    async (prompt, count) => {
      prompts.push(prompt);
      counts.push(count);
      // The answer repeats the prefix, which must be gone from the result and stand only once in
      // the next prompt.
      return `[earlier in conversation, summarized]\nSummary ${prompts.length}`;
    },
  );
  expect(summary).toBe(`Summary ${prompts.length}`);
  for (const prompt of prompts) expect(estimateTokens(prompt) + 1_000).toBeLessThan(CONTEXT);
  const said = prompts.map((prompt) => prompt.slice(prompt.indexOf("--- conversation slice ---"))).join("");
  // Splitting at a letter gives one piece more than its occurrences, so this holds only if no
  // character was lost in the cutting.
  for (const { text } of slice) expect(said.split(text[0]!).length).toBeGreaterThan(text.length);
  expect(prompts[1]).toContain("USER: [earlier in conversation, summarized]\nSummary 1\n\nASSISTANT: b");
  expect(counts.length).toBe(prompts.length);
});

test("one part is enough where it fits, and no answer ends it", async () => {
  const slice = [message("a", 60_000), message("b", 60_000)];
  expect(foldParts({ slice, targetTokens: 500, contextWindow: 200_000 })).toEqual([slice]);
  // Of 2,000 tokens 1,000 are kept for the answer, which leaves 800 for input, less than the room
  // for an earlier summary.
  expect(() => foldParts({ slice, targetTokens: 500, contextWindow: 2_000 })).toThrow(HistoryDoesNotFit);
  const asked: string[] = [];
  const silent = async (prompt: string) => {
    asked.push(prompt);
    return " ";
  };
  expect(await summarizeInParts({ slice, targetTokens: 500, contextWindow: CONTEXT }, silent)).toBe("");
  expect(asked).toHaveLength(1);
});
