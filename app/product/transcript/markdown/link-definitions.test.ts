/*
 * Compares the definitions found in a text with those a parser sees in it, then checks which of
 * them are put before a piece, and how many a parser gives while a text streams.
 */
import type { ParsedNode, SyntaxTree } from "@markmend/ast";
import { expect, test } from "vitest";
import { definitionsIn, withDefinitions } from "./link-definitions.ts";
import { createMarkdownParser } from "./parser.ts";
import { childrenOf, parseMarkdown } from "./syntax-tree.ts";

test.each([
  ["lines of their own", '[1]: https://a.b/c_d "Guide"\n[Two  words]: <a b.md>', true],
  ["a heading before them", "## Sources\n[1]: https://a.b/(c)", true],
  ["a paragraph around them", "Sources:\n[1]: https://a.b", false],
  ["code", "```md\n[1]: https://a.b\n```", false],
  ["lines behind code in a list", "1. ```sh\n   ls\n   ```\n\n```ls``` lists.\n\n[1]: https://a.b", true],
  ["words", "[Note]: this is no address\n\n[ ]: open", false],
  ["several lines", '[a\nb]:\nhttps://a.b\n"Guide"', true],
  ["a list", "1. Read\n\n    [a]: https://a.b", true],
  ["lines below a ruler and a heading", "***\n[a]: https://a.b\n\nSources\n===\n[b]: c", true],
  ["signs that are escaped", '[a\\]b]: <https://a.b/\\<c\\>?d&amp;e> "A \\"guide\\""', true],
])("definitions are read as a parser reads them: %s", (_, text, isDefined) => {
  const defined = definitionsIn(text);
  expect(defined.size > 0).toBe(isDefined);
  const urls = (node: SyntaxTree | ParsedNode): string[][] =>
    node.type === "definition" ? [[node.identifier, node.url]] : childrenOf(node).flatMap(urls);
  // The found lines are parsed once more and must yield the same names and addresses in the same
  // order as the text, so escaped signs have to survive being written anew.
  expect(urls(parseMarkdown([...defined.values()].join("\n")))).toEqual(urls(parseMarkdown(text)));
});

test("a piece takes only what it refers to", () => {
  // `[2]` is defined twice and the first address, `b`, wins. `[^N]` finds `[^n]`, as names are
  // compared in upper case.
  const defined = definitionsIn("[1]: a\n[2]: b\n\n[^n]: A note\n[2]: c");
  expect(withDefinitions("See [^N] and [x][2].", defined)).toBe("[^n]:\n[2]: <b>\n\nSee [^N] and [x][2].");
  // The footnote's line has no body, so its definition is parsed without children.
  expect(parseMarkdown("[^n]:\n[2]: <b>\n\nSee [^N] and [x][2].").children).toMatchObject([
    { type: "definition" },
    { type: "paragraph", children: [{}, { type: "footnoteReference" }, {}, { type: "linkReference" }, {}] },
    { type: "footnoteDefinition", children: [] },
  ]);
  expect(withDefinitions("See [3].", defined)).toBe("See [3].");
});

test("the last definition of an answer counts once its stream is over", () => {
  const parser = createMarkdownParser(true);
  const text = "See [one][1] and [two][2].\n\n[1]: https://a.b\n[2]: https://c.d";
  // One parser reads the same text both times, so only the mode can change the count.
  const defined = () =>
    parser.parseMarkdown(text).asts.map((tree) => childrenOf(tree).filter(({ type }) => type === "definition").length);
  expect(defined()[0]).toBe(1);
  parser.updateMode("static");
  expect(defined()[0]).toBe(2);
});
