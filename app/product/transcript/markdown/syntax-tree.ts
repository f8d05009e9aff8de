import { MarkdownAstParser, type ParsedNode, type SyntaxTree } from "@markmend/ast";
import { asWritten, withoutExcess } from "./excess.ts";

/** A line of dashes at the top of an answer is a line. */
export const SYNTAX = {
  builtin: { micromark: { frontmatter: false }, from: { frontmatterFromMarkdown: false } },
} as const;

let plain: MarkdownAstParser | undefined;

/** The tree of a text exactly as it is written, so that its offsets are the text's own. */
export function parseMarkdown(text: string): SyntaxTree {
  plain ??= new MarkdownAstParser({ mode: "static", mdastOptions: SYNTAX });
  const read = withoutExcess(text);
  return asWritten(plain.markdownToAst(read), read);
}

export const childrenOf = (node: ParsedNode | SyntaxTree): readonly ParsedNode[] =>
  "children" in node ? (node.children as ParsedNode[]) : [];
