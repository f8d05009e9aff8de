/*
 * Runs Markdown with nested, neighbouring and unfinished fences through `balanceCodeFences` and
 * compares the whole text, so lines that must stay as they are count too.
 */
import { expect, test } from "vitest";
import { balanceCodeFences } from "./fences.ts";

const lines = (...text: string[]) => text.join("\n");

// In the case of unequal length the outer pair needs 3 + 1 = 4 backticks. Its closing fence has
// only 3, so both are rewritten, and the opening one shrinks from 5.
test.each([
  [
    "an example within markdown",
    lines("```md", "```ts", "x", "```", "```"),
    lines("````md", "```ts", "x", "```", "````"),
  ],
  [
    "a bare example within markdown",
    lines("```md", "```", "x", "```", "```"),
    lines("````md", "```", "x", "```", "````"),
  ],
  [
    "markdown before a block of its own",
    lines("```md", "# Use", "```", "", "Then run:", "", "```", "npm install", "```"),
    lines("```md", "# Use", "```", "", "Then run:", "", "```", "npm install", "```"),
  ],
  [
    "markdown before two blocks",
    lines("```md", "# Use", "```", "", "```", "a", "```", "", "```", "b", "```"),
    lines("```md", "# Use", "```", "", "```", "a", "```", "", "```", "b", "```"),
  ],
  [
    "a bare example between words of markdown",
    lines("```md", "Run:", "", "```", "a", "```", "", "Done.", "```"),
    lines("````md", "Run:", "", "```", "a", "```", "", "Done.", "````"),
  ],
  ["fences of unequal length", lines("`````md", "```ts", "```", "```"), lines("````md", "```ts", "```", "````")],
  ["code beside code", lines("```ts", "```", "```", "x", "```"), lines("```ts", "```", "```", "x", "```")],
  [
    "an example that still streams",
    lines("```md", "```ts", "x", "```", "more"),
    lines("````md", "```ts", "x", "```", "more"),
  ],
  ["code that still streams", lines("```ts", "x", "```", "```js", "y"), lines("```ts", "x", "```", "```js", "y")],
])("%s is closed by its own fence", (_, text, balanced) => {
  expect(balanceCodeFences(text)).toBe(balanced);
});

test("many fences that fit in no way are paired at once", () => {
  // Each fence here has an info text, so none can close another and no full pairing exists.
  const text = "```md\n```ts\n".repeat(2_000);
  // 4,000 lines and the empty one behind the last break: blocks left open get no closing line.
  expect(balanceCodeFences(text).split("\n")).toHaveLength(4_001);
});
