/*
 * Compares markdown samples with their one-line previews, then checks the length bound. The markup
 * is stripped by a chain of replacements whose order matters, as the samples that nest one mark in
 * another show.
 */
import { expect, test } from "vitest";
import { plainTextPreview } from "./plain-preview.ts";

// Code is set aside before emphasis is stripped, so `__init__` keeps its underscores inside bold
// text.
test.each([
  ["Fix the **door** in `hall.ts`, see [the plan](plans/door.md)", "Fix the door in hall.ts, see the plan"],
  ["Keep _this_ and snake_case_names, 2 * 3 * 4 and *that*", "Keep _this_ and snake_case_names, 2 * 3 * 4 and that"],
  ["# Title\n\n> > quoted\n\n- [x] done\n  2. next\n---\n", "Title quoted done next"],
  ["```ts\nconst a = 1;\n```\n~~~\nb\n~~~", "const a = 1; b"],
  ["````md\n# Plan\n````", "Plan"],
  ["**Call `__init__` twice**, ~~not~~ `a[0](b)`", "Call __init__ twice, not a[0](b)"],
  ["[![Build](b.svg)](https://ci.example/a_(b)) <https://example.com/x>", "Build https://example.com/x"],
])("%j", (markdown, preview) => {
  expect(plainTextPreview(markdown)).toBe(preview);
});

test("a long text is cut to whole characters, whatever comes after", () => {
  expect(plainTextPreview("a".repeat(200))).toBe(`${"a".repeat(139)}…`);
  // Length counts code points, not UTF-16 units: nine emoji and the ellipsis make 10.
  expect(plainTextPreview("👍".repeat(2_000), 10)).toBe(`${"👍".repeat(9)}…`);
  // The first five characters end in a space, which is trimmed before the ellipsis.
  expect(plainTextPreview("word and more", 6)).toBe("word…");
  const hostile = ["`".repeat(50_000), "*a".repeat(50_000), "> ".repeat(50_000), `[${"(".repeat(50_000)}`];
  for (const text of hostile) expect(plainTextPreview(text).length).toBeLessThanOrEqual(140);
});
