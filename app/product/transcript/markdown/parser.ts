import { MarkdownAstParser, type ParsedNode, type SyntaxTree, type TableNode, type TableRowNode } from "@markmend/ast";
// Adds the nodes of formulas to the types of the tree.
import type {} from "mdast-util-math";
import { asWritten, withoutExcess } from "./excess.ts";

/**
 * Reads texts that grow: what is half written is completed, and what has not changed keeps its trees. The texts are
 * `withoutExcess`.
 */
export function createMarkdownParser(streaming: boolean): MarkdownAstParser {
  return new TableParser(optionsFor(streaming));
}

const optionsFor = (streaming: boolean): ConstructorParameters<typeof MarkdownAstParser>[0] => ({
  mode: streaming ? "streaming" : "static",
  // A line of dashes at the top of an answer is a line.
  mdastOptions: { builtin: { micromark: { frontmatter: false }, from: { frontmatterFromMarkdown: false } } },
});

const ROWS_AT_ONCE = 10;
const DELIMITER_ROW = /^\|[|: \t-]+$/;

/** Reads a long table a few rows at a time, so that a growing one costs only its last rows. */
class TableParser extends MarkdownAstParser {
  #known = new Map<string, readonly TableRowNode[]>();

  override markdownToAst(content: string): SyntaxTree {
    const lines = content.trimEnd().split("\n");
    const isLongTable =
      lines.length > 2 * ROWS_AT_ONCE && DELIMITER_ROW.test(lines[1]!) && lines.every((line) => line.startsWith("|"));
    return (isLongTable && this.#readTable(lines)) || this.#read(content);
  }

  #read(content: string): SyntaxTree {
    return asWritten(super.markdownToAst(content), content);
  }

  #readTable([head, delimiters, ...rows]: string[]): SyntaxTree | null {
    const start = `${head}\n${delimiters}\n`;
    const tree = this.#read(start);
    const [table] = tree.children;
    if (table?.type !== "table") return null;

    const known = new Map<string, readonly TableRowNode[]>();
    const all = [...table.children];
    for (let from = 0; from < rows.length; from += ROWS_AT_ONCE) {
      const piece = start + rows.slice(from, from + ROWS_AT_ONCE).join("\n");
      const read = known.get(piece) ?? this.#known.get(piece) ?? this.#readRows(piece);
      known.set(piece, read);
      all.push(...read);
    }
    this.#known = known;
    return { ...tree, children: [{ ...table, children: all }] };
  }

  #readRows(piece: string): readonly TableRowNode[] {
    return (this.#read(piece).children[0] as TableNode).children.slice(1);
  }
}

let plain: MarkdownAstParser | undefined;

/** The tree of a text exactly as it is written, so that its offsets are the text's own. */
export function parseMarkdown(text: string): SyntaxTree {
  plain ??= new MarkdownAstParser(optionsFor(false));
  const read = withoutExcess(text);
  return asWritten(plain.markdownToAst(read), read);
}

export const childrenOf = (node: ParsedNode | SyntaxTree): readonly ParsedNode[] =>
  "children" in node ? (node.children as ParsedNode[]) : [];
