/*
 * Checks the label for a usage limit and the texts for its share and its window. The `limit`
 * helper starts with every field null, so each case shows what the named fields alone decide.
 */
import { expect, test } from "vitest";
import { type UsageLimit, usageLimitStatus, usedAndLeft, windowLabel } from "./usage-limit-status.ts";

const limit = (fields: Partial<UsageLimit>): string =>
  usageLimitStatus({ allowed: null, limitReached: null, primary: null, secondary: null, ...fields }).label;
const used = (usedPercent: number) => ({ usedPercent, windowDurationMins: 300, resetsAt: null });

test("a limit stands as its provider says, and without a word from it only when it is used up", () => {
  expect(limit({ secondary: used(100) })).toBe("At limit");
  // Nothing is rounded up: 99.9 is not used up.
  expect(limit({ secondary: used(99.9) })).toBe("Status unavailable");
  expect(limit({ limitReached: true })).toBe("At limit");
  expect(limit({ limitReached: false, primary: used(100) })).toBe("Available");
  // `allowed` is asked first and overrules `limitReached`.
  expect(limit({ allowed: true, limitReached: true })).toBe("Available");
  expect(limit({ allowed: false })).toBe("Blocked");
});

test("what is used and left is told to a tenth", () => {
  // 62.75 is left, which rounds to 62.8; the used share stays as given.
  expect(usedAndLeft(37.25)).toBe("37.25% used · 62.8% left");
  expect([300, 10_080, null].map(windowLabel)).toEqual(["5-hour limit", "Weekly limit", "Usage limit"]);
});
