/*
 * Checks that a thread's title comes from the prompt's first line, with 80 characters at most.
 */
import { expect, test } from "vitest";
import { titleFromPrompt } from "./thread-title.ts";

// An emoji counts as two, so a cut at 79 would split the first one; it is dropped whole.
test.each([
  ["  Fix\t the  login \r\nIt fails since Monday.", "Fix the login"],
  ["\n\n", "New thread"],
  ["Is [How hats are priced](/app/wiki?path=hats) right?", "Is How hats are priced right?"],
  ["a".repeat(80), "a".repeat(80)],
  ["a".repeat(81), `${"a".repeat(79)}…`],
  [`${"a".repeat(78)}🙂🙂`, `${"a".repeat(78)}…`],
])("the prompt %j titles a thread %j", (prompt, title) => {
  expect(titleFromPrompt(prompt)).toBe(title);
});
