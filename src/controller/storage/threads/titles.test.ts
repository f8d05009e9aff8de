import { expect, test } from "vitest";
import { forkTitle, titleFromPrompt } from "./titles.ts";

test.each([
  ["  Fix\t the  login \r\nIt fails since Monday.", "Fix the login"],
  ["\n\n", "New thread"],
  ["a".repeat(80), "a".repeat(80)],
  ["a".repeat(81), `${"a".repeat(79)}…`],
  [`${"a".repeat(78)}🙂🙂`, `${"a".repeat(78)}…`],
])("the prompt %j titles a thread %j", (prompt, title) => {
  expect(titleFromPrompt(prompt)).toBe(title);
});

test.each([
  [" Login ", "Login (fork)"],
  ["", "Thread (fork)"],
  ["a".repeat(116), `${"a".repeat(116)} (fo`],
  [`${"a".repeat(119)}🙂`, "a".repeat(119)],
])("the fork of %j is called %j", (source, title) => {
  expect(forkTitle(source)).toBe(title);
});
