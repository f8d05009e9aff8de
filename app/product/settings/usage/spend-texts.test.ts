/*
 * Checks which typed texts count as a budget: empty is none, and signs, words, exponents or more
 * than a million are refused.
 */
import { expect, test } from "vitest";
import { readBudget } from "./spend-texts.ts";

test.each([
  ["", null],
  [" 12.50 ", 12.5],
  [".5", 0.5],
  ["0", 0],
  ["1000000", 1_000_000],
  ["1000001", undefined],
  ["-1", undefined],
  ["12 dollars", undefined],
  [".", undefined],
  ["1e3", undefined],
])("a budget of %j is %j", (text, budget) => {
  expect(readBudget(text)).toBe(budget);
});
