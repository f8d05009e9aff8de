import type { ParsedNode, SyntaxTree } from "@markmend/ast";
import { childrenOf, parseMarkdown } from "./syntax-tree.ts";

/** A pair of backslashes first: what follows it is not escaped. Neither form holds code, nor begins within itself. */
const FORMULA = /\\\\|\\\(((?:\\[^()\n]|[^\\`\n])+)\\\)|\\\[((?:\\[^[\]]|[^\\`])+)\\\]/g;
const BEFORE_BLOCK = /^[ \t>]*(?:(?:[-*+]|\d{1,9}[.)])[ \t]+)*$/;

/** Writes formulas between `\(` and `\)` or `\[` and `\]` in the form that the parser reads. Code keeps such signs. */
export function convertBracketFormulas(markdown: string): string {
  const holds = (open: string, close: string) =>
    markdown.includes(open) && markdown.lastIndexOf(close) > markdown.indexOf(open);
  if (!holds("\\(", "\\)") && !holds("\\[", "\\]")) return markdown;
  const prose = withoutCode(markdown);
  let result = "";
  let copied = 0;
  for (const { 0: found, 1: inLine, 2: inBlock, index } of prose.matchAll(FORMULA)) {
    if (!inLine && !inBlock) continue;
    if (isProse(inLine ?? inBlock!) || (inBlock && /^\s*\d+\s*$/.test(inBlock))) continue;
    const end = index + found.length;
    const formula = markdown.slice(index + 2, end - 2);
    const isBlock =
      /^[ \t]*\n[\s\S]*\n[ \t>]*$/.test(formula) &&
      BEFORE_BLOCK.test(markdown.slice(markdown.lastIndexOf("\n", index) + 1, index)) &&
      /^[ \t]*(?:\n|$)/.test(markdown.slice(end));
    // Dollars that begin a line begin a block, which words beside them would never end.
    result += `${markdown.slice(copied, index)}$$${isBlock ? formula : formula.replace(/\s*\n[ \t>]*/g, " ")}$$`;
    copied = end;
  }
  return result + markdown.slice(copied);
}

/** Words in brackets, as in texts from web pages and in commands: formulas have other signs, or single letters. */
const isProse = (inside: string) => /\p{L}{3}/u.test(inside) && !/[\\^_=]/.test(inside);

/** The text with back-ticks in place of code, and blanks in place of addresses, so that all else keeps its place. */
function withoutCode(markdown: string): string {
  let result = "";
  for (const { start, end, sign } of hiddenRanges(parseMarkdown(markdown)).sort((a, b) => a.start - b.start)) {
    if (start < result.length) continue;
    result += markdown.slice(result.length, start) + sign.repeat(end - start);
  }
  return result + markdown.slice(result.length);
}

function hiddenRanges(node: SyntaxTree | ParsedNode): { start: number; end: number; sign: string }[] {
  const start = node.position?.start.offset;
  const end = node.position?.end.offset;
  if (start === undefined || end === undefined) return [];
  if (node.type === "code" || node.type === "inlineCode") return [{ start, end, sign: "`" }];
  if (node.type === "definition" || node.type === "image") return [{ start, end, sign: " " }];
  const inside = childrenOf(node).flatMap(hiddenRanges);
  // Behind the words of a link stands where it leads.
  const words = node.type === "link" ? childrenOf(node).at(-1)?.position?.end.offset : undefined;
  return words === undefined ? inside : [...inside, { start: words, end, sign: " " }];
}
