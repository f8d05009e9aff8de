/*
 * Checks that a cut at 3, inside the emoji's two units, falls back to 2.
 */
import { expect, test } from "vitest";
import { cutText } from "./cut-text.ts";

test.each([
  ["ab🙂c", 2, "ab"],
  ["ab🙂c", 3, "ab"],
  ["ab🙂c", 4, "ab🙂"],
  ["ab🙂", 9, "ab🙂"],
])("%s cut to %i", (text, length, cut) => {
  expect(cutText(text, length)).toBe(cut);
});
