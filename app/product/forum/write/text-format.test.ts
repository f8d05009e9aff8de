/*
 * Checks each format by the text it leaves and by what is selected afterwards, both written as one
 * string with bars.
 */
import { expect, test } from "vitest";
import { asCode, asLink, begunWith, surrounded, type TextFormat } from "./text-format.ts";

/** The text with its selection between bars, as the format leaves it. */
function formatted(format: TextFormat, marked: string): string {
  const start = marked.indexOf("|");
  // The first bar also counts in the position of the last. In `a |big| one` the bars are at 2 and
  // 6, so the selection runs from 2 to 5.
  const end = marked.lastIndexOf("|") - 1;
  const text = marked.replaceAll("|", "");
  const change = format({ text, start, end: Math.max(start, end) });
  const after = text.slice(0, change.from) + change.with + text.slice(change.to);
  // `select` counts from the beginning of the replacement, so `change.from` is added to get places
  // in the whole text.
  const [first, last] = change.select.map((offset) => change.from + offset);
  return `${after.slice(0, first)}|${after.slice(first, last)}|${after.slice(last)}`;
}

test.each<[TextFormat, string, string]>([
  [surrounded("**"), "a |big| one", "a **|big|** one"],
  [surrounded("**"), "a **|big|** one", "a |big| one"],
  [surrounded("_"), "a ||", "a _||_"],
  [begunWith("- "), "one\nt|wo\nthr|ee\nfour", "one\n|- two\n- three|\nfour"],
  [begunWith("- "), "|- two\n- three|", "|two\nthree|"],
  [begunWith("## "), "||", "## ||"],
  [asCode, "|x|", "`|x|`"],
  [asCode, "|x\ny|", "```\n|x\ny|\n```"],
  [asLink, "see |this|", "see [this](https://||)"],
  [asLink, "|https://example.com|", "[||](https://example.com)"],
])("formats %#", (format, text, expected) => {
  expect(formatted(format, text)).toBe(expected);
});
