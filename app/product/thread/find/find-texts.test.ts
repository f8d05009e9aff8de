import { expect, test } from "vitest";
import { findPattern, toPlainText } from "./plain-text.ts";
import { flattenToolValue } from "./tool-value.ts";

test("markdown is searched nearly as it reads", () => {
  const markdown = [
    "## The **harbour**",
    "> 1. [x] see [the map](https://example.com/a)",
    "| a | b |",
    "|---|:-:|",
    "```ts",
    "const __init__ = 1;",
    "```",
  ];
  expect(toPlainText(markdown.join("\n")).split("\n")).toEqual([
    "The harbour",
    "see the map",
    "  a   b  ",
    "const init = 1;",
    "",
  ]);
});

test.each([
  ["__init__", "a drawn __init__ and a plain init", 2],
  ["Bold word", "a bold\n  word", 1],
  ["a.b", "a.b but not axb", 1],
  ["**", "2 ** 3", 1],
  ["a|b", "a|b, a b", 2],
])("%s is found", (query, text, count) => {
  expect(text.match(findPattern(query))).toHaveLength(count);
});

test("of a call's values the texts are searched, without what is encoded and up to a limit", () => {
  const value = {
    path: " src/a.ts ",
    size: 12,
    image: `data:image/png;base64,${"A".repeat(20)}`,
    blob: "QUJD".repeat(200),
    list: ["one", ["two"], '{"nested": "three"}', "{not json"],
  };
  expect(flattenToolValue(value, 1_000)).toBe("src/a.ts\none\ntwo\nthree\n{not json");
  expect(flattenToolValue(["abcdef", "ghi", "jkl"], 9)).toBe("abcdef\ngh");
});
