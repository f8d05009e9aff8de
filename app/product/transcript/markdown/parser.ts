import { MarkdownAstParser, type ParsedNode, type SyntaxTree } from "@markmend/ast";
// Adds the nodes of formulas to the types of the tree.
import type {} from "mdast-util-math";

/** Reads texts that grow: what is half written is completed, and what has not changed keeps its trees. */
export function createMarkdownParser(streaming: boolean): MarkdownAstParser {
  return new MarkdownAstParser({
    mode: streaming ? "streaming" : "static",
    // A line of dashes at the top of an answer is a line.
    mdastOptions: { builtin: { micromark: { frontmatter: false }, from: { frontmatterFromMarkdown: false } } },
  });
}

let plain: MarkdownAstParser | undefined;

/** The tree of a text exactly as it is written, so that its offsets are the text's own. */
export function parseMarkdown(text: string): SyntaxTree {
  plain ??= createMarkdownParser(false);
  return plain.markdownToAst(text);
}

export const childrenOf = (node: ParsedNode | SyntaxTree): readonly ParsedNode[] =>
  "children" in node ? (node.children as ParsedNode[]) : [];
