/*
 * Merges two edited versions of one base and checks both the text and whether they clash. Where
 * they do, the first version wins for that place only: "on one line" still takes the other's 1.
 */
import { expect, test } from "vitest";
import { linesOf, mergeTexts } from "./merge-texts.ts";

const base = "one\n\ntwo\n\nthree\n";

test.for([
  ["apart", "ONE\n\ntwo\n\nthree\n", "one\n\ntwo\n\nthree\nfour\n", "ONE\n\ntwo\n\nthree\nfour\n", false],
  ["alike", "one\n\n2\n\nthree\n", "one\n\n2\n\nthree\n", "one\n\n2\n\nthree\n", false],
  ["on one line", "one\n\nmine\n\n3\n", "1\n\ntheirs\n\nthree\n", "1\n\nmine\n\n3\n", true],
  ["at one place", "one\n\ntwo\n\nthree\nmine\n", "one\n\ntwo\n\nthree\ntheirs\n", "one\n\ntwo\n\nthree\nmine\n", true],
  ["where the other removed", "one\n\nTWO\n\nthree\n", "three\n", "one\n\nTWO\n\nthree\n", true],
] as const)("changes %s", ([, mine, theirs, text, clashes]) => {
  expect(mergeTexts(linesOf(base), linesOf(mine), linesOf(theirs))).toEqual({ text, clashes });
});

test("changes that only touch can stand side by side", () => {
  // The insertion of x ends where the replacement of b starts. Taken together, the first side
  // reads "xb" and the second "B", hence the clash.
  const merge = (sideBySide: boolean) => mergeTexts(["a", "b"], ["a", "x", "b"], ["a", "B"], { sideBySide });
  expect(merge(true)).toEqual({ text: "axB", clashes: false });
  expect(merge(false)).toEqual({ text: "axb", clashes: true });
});
