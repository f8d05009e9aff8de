/*
 * Checks the default title of a fork and its limit of 120 characters.
 */
import { expect, test } from "vitest";
import { forkTitle } from "./titles.ts";

// The mark adds 7 characters, so 116 become 123 and lose three. An emoji that straddles the limit
// is dropped whole.
test.each([
  [" Login ", "Login (fork)"],
  ["", "Thread (fork)"],
  ["a".repeat(116), `${"a".repeat(116)} (fo`],
  [`${"a".repeat(119)}🙂`, "a".repeat(119)],
])("the fork of %j is called %j", (source, title) => {
  expect(forkTitle(source)).toBe(title);
});
