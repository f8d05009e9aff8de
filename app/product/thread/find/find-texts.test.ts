/*
 * Pins down which text a search sees and what its patterns hit, on inline samples without shared
 * state. Markdown, answers and tool values are each reduced to searchable text, while patterns are
 * counted against plain strings.
 */
import { expect, test } from "vitest";
import { findPattern, toPlainText } from "./plain-text.ts";
import { flattenToolValue } from "./tool-value.ts";
import { writtenWords } from "./written-words.ts";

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
  // The closing fence goes but the line break before it stays, hence the empty last item. Each
  // table bar becomes one space.
  expect(toPlainText(markdown.join("\n")).split("\n")).toEqual([
    "The harbour",
    "see the map",
    "  a   b  ",
    "const init = 1;",
    "",
  ]);
});

test("of what an answer draws only the words are searched that can be read", () => {
  const fence = (info: string, body: string) => `\`\`\`${info}\n${body}\n\`\`\``;
  const answer = [
    "Before",
    fence("html type=twireframe", '<main class="a">Orders</main>'),
    fence("likec4", "model { web = part }"),
    fence("tarn-ui", '{"stats":[{"label":"Hats","value":3}]}'),
    fence("ts", 'const kept = "class";'),
  ].join("\n\n");
  const words = writtenWords(answer);
  expect(words).toMatch(/^Before\s+.*Hats.*\s+```ts\nconst kept = "class";\n```$/s);
  expect(words).not.toMatch(/main|model|label/);
});

// A query of marks alone is taken literally; beside other text they are optional. A bar also
// matches a space, so `a|b` counts twice.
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
  // Six letters, a line break and two letters reach 9, so the second text is cut and the third
  // left out.
  expect(flattenToolValue(["abcdef", "ghi", "jkl"], 9)).toBe("abcdef\ngh");
});
