import { expect, test } from "vitest";
import { processorTime } from "#test/processor-time.ts";
import { fuzzyScore } from "./fuzzy-score.ts";

test.each([
  ["gpt", "gpt-5 mini", 1_150],
  ["5 Mini", "gpt-5 mini", 1_097],
  // A word start, even where the needle occurs earlier.
  ["in", "main-index", 1_096],
  ["aa", "baaa", 999],
  ["g5m", "gpt-5-mini", 16],
  ["gpm", "gpt-5-mini", 4 + 5 + 4],
  // Neither starts a word.
  ["pm", "gpt-5-mini", null],
  ["mg", "gpt-5-mini", null],
  ["", "anything", 0],
  ["??", "anything", 0],
  ["ab", ["b a", "a b", "cab"], 1_150],
  ["x", [], null],
])("%j in %j scores %j", (query, fields, score) => {
  expect(fuzzyScore(query, fields)).toBe(score);
});

test("a long text that nearly matches everywhere is no slower than a long text", () => {
  const score = () => expect(fuzzyScore("a".repeat(99), `${"a b ".repeat(300)}`)).toBe(4 * 99);
  expect(processorTime(score)).toBeLessThan(500);
});
