/*
 * Tests Markdown reading at its extremes: long tables and lists that grow, formatting nested or
 * repeated beyond measure, and long blocks that rightly hold many signs. Trees are compared by
 * identity where a growing text has to reuse its nodes, by shape where reading in pieces has to
 * match reading whole, and by equality with the library's own parser where no limit may show.
 */
import { MarkdownAstParser, type ParsedNode, type SyntaxTree } from "@markmend/ast";
import { expect, test } from "vitest";
import { createMarkdownParser } from "./parser.ts";
import { childrenOf, parseMarkdown } from "./syntax-tree.ts";

/**
 * Texts are joined without a separator, so the last words of one block run straight into the next.
 */
const textOf = (node: SyntaxTree | ParsedNode): string =>
  "value" in node ? String(node.value) : childrenOf(node).map(textOf).join("");
const countOf = (node: SyntaxTree | ParsedNode): number =>
  childrenOf(node).reduce((sum, child) => sum + countOf(child), 1);
const depthOf = (node: SyntaxTree | ParsedNode): number => 1 + Math.max(0, ...childrenOf(node).map(depthOf));

/**
 * Only the first N of a line is replaced, which numbers the lines from 0 to 99 and keeps them
 * distinct.
 */
const hundred = (line: string) => Array.from({ length: 100 }, (_, index) => line.replace("N", `${index}`)).join("");

test.each([
  ["table", `| Order | Paid |\n| --- | ---: |\n${hundred("| N | *yes* |\n")}`, "| 100 | no |"],
  ["list", hundred("- order N\n  - *paid*\n"), "- order 100"],
  ["numbered list", hundred("N. order\n   is *paid*\n"), "100. order"],
])("a long %s that grows keeps all but its end as it was read", (_kind, text, more) => {
  const parser = createMarkdownParser(true);
  const read = (written: string) => childrenOf(parser.parseMarkdown(written).asts[0]!.children[0]!);
  const before = read(text);
  const after = read(text + more);
  expect(after.length).toBe(before.length + 1);
  // Identity matters here, not content: nodes 1 to 79 have to be the very objects of the first
  // read, while those near the end may be read again.
  expect(after.slice(1, 80).every((part, index) => part === before[index + 1])).toBe(true);

  // Positions are left out, since a piece read by itself counts them from its own start.
  const shape = (node: SyntaxTree | ParsedNode): unknown => [
    node.type,
    "spread" in node && node.spread,
    textOf(node),
    childrenOf(node).map(shape),
  ];
  expect(shape(createMarkdownParser(false).parseMarkdown(text).asts[0]!)).toEqual(shape(parseMarkdown(text)));
});

test("formatting beyond all measure is text", () => {
  const signs = "*a_[![<$a`".repeat(8_000);
  // The root, one paragraph and one text make three, so none of the 80,000 characters became
  // formatting.
  expect(countOf(parseMarkdown(signs))).toBe(3);
  expect(textOf(parseMarkdown(signs))).toBe(signs);

  const steps = Array.from({ length: 400 }, (_, level) => `${"  ".repeat(level)}- step ${level}`).join("\n");
  for (const deep of [`${"> ".repeat(3_000)}word`, steps, steps.replace(/^/gm, "> ")]) {
    const tree = parseMarkdown(`${deep}\n\n**Done.**`);
    // Code that walks the tree by recursion, as depthOf does, goes one call deeper for each level,
    // so 3,000 quote signs must not become 3,000 nested nodes.
    expect(depthOf(tree)).toBeLessThan(100);
    // The innermost marker is still there as plain signs, and nothing is dropped.
    expect(textOf(tree)).toMatch(/(?:> word|- step 399)Done\.$/);
    expect(tree.children.at(-1)).toMatchObject({ children: [{ type: "strong" }] });
  }
});

test.each([
  ["code", `\`\`\`\`c\n${"a[i] = *b_c < d;\n".repeat(500)}\`\`\`\``],
  ["a list of sources", `See [a].\n\n${"[a]: https://example.com/a_b\n".repeat(400)}`],
  ["a table", `Name | Value\n--- | ---\n${"`a_b` | **c**\n".repeat(300)}`],
  ["a list", "- **a_b**: `c`, [d](e)\n".repeat(300)],
  ["a formula", `$$\n${"\\frac{a_1}{b_2} \\\\\n".repeat(300)}$$`],
  ["markup", `<table>\n${"<tr><td>a</td></tr>\n".repeat(300)}</table>`],
  ["rulers", `${"- ".repeat(60)}\n\n${"* ".repeat(60)}`],
])("%s may hold more signs than a paragraph", (_kind, text) => {
  // This parser gets the text without withoutExcess, so equal trees show that the limits changed
  // nothing.
  const unbounded = new MarkdownAstParser({ mode: "static" });
  expect(parseMarkdown(text)).toEqual(unbounded.markdownToAst(text));
});
