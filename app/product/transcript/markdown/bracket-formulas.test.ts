/*
 * Runs text through `convertBracketFormulas` and then the parser, both as finished and as growing
 * text, and compares the formulas, code and addresses that the tree holds. Plain words are left
 * out of the comparison.
 */
import type { ParsedNode, SyntaxTree } from "@markmend/ast";
import { expect, test } from "vitest";
import { convertBracketFormulas } from "./bracket-formulas.ts";
import { createMarkdownParser } from "./parser.ts";
import { childrenOf } from "./syntax-tree.ts";

/** What stands in the text apart from its words. */
const specialsIn = (node: SyntaxTree | ParsedNode): string[] =>
  "value" in node && node.type !== "text"
    ? [`${node.type}: ${node.value}`]
    : [...("url" in node ? [node.url] : []), ...childrenOf(node).flatMap(specialsIn)];

const read = (text: string, isGrowing: boolean) =>
  createMarkdownParser(isGrowing).parseMarkdown(convertBracketFormulas(text)).asts.flatMap(specialsIn);

/**
 * It has both kinds of bracket and a pair of dollars, so code that was not passed over would come
 * out changed or as a formula.
 */
const CODE = "/^\\[(\\w+)\\]$/ \\(a\\|b\\) $$x$$";

test.each([
  ["in a line", `Why does \`${CODE}\` fail?`],
  ["between two back-ticks", `Why does \`\` ${CODE} \`\` fail?`],
  ["in a fence of back-ticks", `\`\`\`js\n${CODE}\n\`\`\``],
  ["in a fence of tildes", `~~~js\n${CODE}\n~~~`],
  ["in a fence that is not closed", `\`\`\`js\n${CODE}`],
  ["that is indented", `So:\n\n    ${CODE}`],
  ["in a list", `- So:\n\n  ~~~js\n  ${CODE}\n  ~~~`],
  ["indented in a list", `- So:\n\n      ${CODE}`],
  ["in a quote", `> \`${CODE}\``],
])("code %s stays as it was written", (_place, text) => {
  for (const isGrowing of [false, true]) {
    // Just one entry: a second would mean that part of the code was read as something else.
    expect(read(text, isGrowing)).toEqual([expect.stringMatching(/^(?:inlineC|c)ode: /)]);
    expect(read(text, isGrowing)[0]!.replace(/^\w+: /, "")).toBe(CODE);
  }
});

// `\[edit\]` and `\( -name a \)` hold a word of three letters or more and none of the signs of a
// formula, and `\[1\]` is only a number, so they stay words. `\text{one} + 1` has a backslash and
// is converted.
test.each([
  ["\\(x_1\\) and \\[y\\], not `\\(z\\)`", ["inlineMath: x_1", "inlineMath: y", "inlineCode: \\(z\\)"]],
  ["So:\n\\[\na \\\\[2pt]\n+ b\n\\]\nWords.", ["math: a \\\\[2pt]\n+ b"]],
  ["- So:\n  \\[\n  a\n  \\]\n- Words.", ["math: a"]],
  ["> \\[ a\n> + b \\].\n\nWords.", ["inlineMath: a + b"]],
  ["\\(f[X](t)\\)", ["inlineMath: f[X](t)"]],
  [
    "History \\[edit\\], as said \\[1\\]; find . \\( -name a \\), and \\(\\text{one} + 1\\)",
    ["inlineMath: \\text{one} + 1"],
  ],
  ["Signs \\( like `this` \\), C:\\\\(x\\\\) and [one](/A_\\(b\\))", ["inlineCode: this", "/A_(b)"]],
])("%j holds %j", (text, specials) => {
  for (const isGrowing of [false, true]) expect(read(text, isGrowing)).toEqual(specials);
});
