/*
 * Checks the line counts for small edits, for texts that appear, go or gain a last line break, and
 * for a rewrite too large for the exact diff.
 */
import { expect, test } from "vitest";
import { countLines } from "./line-counts.ts";

/**
 * `many(0)` and `many(10_000)` share no line, so their 12,000 edits pass the limit of 5,000 and
 * the fallback counts them.
 */
const many = (first: number) => Array.from({ length: 6_000 }, (_, index) => `${first + index}\n`).join("");

test.each([
  ["two places far apart", "1\n2\n3\n4\n5\n", "1\nzwei\n3\n4\nfünf\nsechs\n", [3, 2]],
  ["a new file", "", "1\n2\n", [2, 0]],
  ["a file that goes", "1\n2", "", [0, 2]],
  ["a last line that gets its end", "1\n2", "1\n2\n", [1, 1]],
  ["nothing", "1\n", "1\n", [0, 0]],
  ["nearly everything", `same\n${many(0)}`, `same\n${many(10_000)}`, [6_000, 6_000]],
])("a change of %s is counted as Git does", (_, before, after, [additions, deletions]) => {
  expect(countLines(before, after)).toEqual({ additions, deletions });
});
