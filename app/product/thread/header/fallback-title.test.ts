/*
 * Pins how a title is cut from a prompt: at the sentence, the seventh word or the length, with a
 * fallback when nothing is left.
 */
import { expect, test } from "vitest";
import { fallbackTitle } from "./fallback-title.ts";

// The long row keeps 40 + 1 + 16 = 57 characters before the ellipsis.
test.each([
  ["  fix the\n checkout page. Then tell me why. ", "Fix the checkout page"],
  ["one two three four five six seven eight nine", "One two three four five six seven"],
  ["Update v1.2 to v1.3!? Now", "Update v1.2 to v1.3"],
  [`${"a".repeat(40)} ${"b".repeat(40)}`, `A${"a".repeat(39)} ${"b".repeat(16)}…`],
  ["", "New thread"],
  ["...", "New thread"],
])("%j is called %j", (prompt, title) => {
  expect(fallbackTitle(prompt)).toBe(title);
});
