import { type ListNode, MarkdownAstParser, type ParsedNode, type SyntaxTree, type TableNode } from "@markmend/ast";
import { parseMarkdownIntoBlocks, preprocess } from "@markmend/core";
// Adds the nodes of formulas to the types of the tree.
import type {} from "mdast-util-math";
import { asWritten } from "./excess.ts";
import { definitionsIn, withDefinitions } from "./link-definitions.ts";
import { SYNTAX } from "./syntax-tree.ts";

/**
 * Reads texts that grow: what is half written is completed, and what has not changed keeps its trees. The texts are
 * `withoutExcess`.
 */
export function createMarkdownParser(streaming: boolean): MarkdownAstParser {
  return new PieceParser({ isGrowing: streaming });
}

/** How the text is read, which changes when its stream is over. */
type Reading = { isGrowing: boolean };

const optionsFor = (reading: Reading): ConstructorParameters<typeof MarkdownAstParser>[0] => ({
  mode: reading.isGrowing ? "streaming" : "static",
  // Its own way takes code for formulas.
  normalize: (text) => text.replace(/\r\n?/g, "\n").trimEnd(),
  preprocess: (text, options) => (reading.isGrowing ? preprocess(text, options) : text),
  parseMarkdownIntoBlocks: (text) => blocksOf(text, reading.isGrowing),
  mdastOptions: SYNTAX,
});

/** Each block of a growing text is read by itself, and so has to bring what it refers to. */
function blocksOf(text: string, isGrowing: boolean): string[] {
  const blocks = withWholeFormulas(parseMarkdownIntoBlocks(text));
  if (blocks.length === 1) return blocks;
  // An address may still be half written.
  const definitions = definitionsIn(isGrowing ? text.slice(0, text.lastIndexOf("\n") + 1) : text);
  return blocks.map((block) => withDefinitions(block, definitions));
}

/** A line of a formula that begins with a sign is no list. */
function withWholeFormulas(blocks: readonly string[]): string[] {
  const whole: string[] = [];
  let isOpen = false;
  for (const block of blocks) {
    if (isOpen) whole.push(whole.pop()! + block);
    else whole.push(block);
    if (!isOpen && /^\s*(?:`{3}|~{3})/.test(block)) continue;
    for (const [line] of block.matchAll(/^[ \t>]*\$\$[^$\n]*$/gm)) isOpen = !isOpen || !/\$\$\s*$/.test(line);
  }
  return whole;
}

/** Lines of a table or list that are read together. */
const AT_ONCE = 10;
const DELIMITER_ROW = /^\|[|: \t-]+$/;

/** Reads long tables and lists piece by piece, so that a growing one costs only its last rows or items. */
class PieceParser extends MarkdownAstParser {
  readonly #reading: Reading;
  #known = new Map<string, SyntaxTree>();

  constructor(reading: Reading) {
    super(optionsFor(reading));
    this.#reading = reading;
  }

  /**
   * A text that has grown keeps its blocks when its stream is over, but nothing is added to them any more. The library's
   * own way to a static text would mark what was half written as complete within the trees that are drawn already.
   */
  override updateMode(mode: "streaming" | "static"): void {
    this.#reading.isGrowing = mode === "streaming";
    if (this.#reading.isGrowing) super.updateMode(mode);
  }

  override markdownToAst(content: string): SyntaxTree {
    return this.#readPieces(piecesOf(content)) ?? this.#read(content);
  }

  #read(content: string): SyntaxTree {
    return asWritten(super.markdownToAst(content), content);
  }

  #readPieces(pieces: readonly string[]): SyntaxTree | null {
    const known = new Map<string, SyntaxTree>();
    let whole: TableNode | ListNode | undefined;
    const children: ParsedNode[] = [];
    for (const piece of pieces) {
      const tree = known.get(piece) ?? this.#known.get(piece) ?? this.#read(piece);
      known.set(piece, tree);
      const [block, ...others] = tree.children;
      if ((block?.type !== "table" && block?.type !== "list") || others.length > 0) return null;
      // Each piece of a table repeats its head.
      children.push(...block.children.slice(whole && block.type === "table" ? 1 : 0));
      whole ??= block;
    }
    if (!whole) return null;
    this.#known = known;
    return { type: "root", children: [{ ...whole, children } as TableNode | ListNode] };
  }
}

/** The pieces of a text that is one long table, or one long list without blank lines. Any other has none. */
function piecesOf(content: string): string[] {
  const lines = content.trimEnd().split("\n");
  if (lines.length <= 2 * AT_ONCE) return [];
  if (DELIMITER_ROW.test(lines[1]!) && lines.every((line) => line.startsWith("|"))) {
    const [head, delimiters, ...rows] = lines;
    return cut(rows, () => true).map((piece) => `${head}\n${delimiters}\n${piece}`);
  }
  const mark = itemMark(lines[0]!);
  // What one item defines, others may refer to.
  const isList = mark && !content.includes("]:") && lines.every((line) => line.trim());
  return isList ? cut(lines, (line) => itemMark(line) === mark) : [];
}

const itemMark = (line: string) => /^(?:\d{1,9}(?=[.)]))?([-*+.)]) /.exec(line)?.[1];

function cut(lines: readonly string[], mayBegin: (line: string) => boolean): string[] {
  const pieces: string[] = [];
  let from = 0;
  for (const [index, line] of lines.entries()) {
    if (index - from < AT_ONCE || !mayBegin(line)) continue;
    pieces.push(lines.slice(from, index).join("\n"));
    from = index;
  }
  return [...pieces, lines.slice(from).join("\n")];
}
