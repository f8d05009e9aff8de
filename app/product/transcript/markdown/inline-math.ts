import type { ParsedNode, SyntaxTree } from "@markmend/ast";
import { childrenOf, parseMarkdown } from "./syntax-tree.ts";

const HOLDS_NO_MATH = new Set<string>(["code", "inlineCode", "html", "math", "inlineMath", "definition", "image"]);

/** The beginning of a formula at the end of a text, which waits for no more than a line. */
const HALF_FORMULA = /(?<![\\$\p{L}\p{N}_])\$(?![$\s\d])[^$\n]{0,80}$/u;

const FORMULA_START = /(?<![\p{L}\p{N}_$])\$(?=[^\s$])/u;
const FORMULA_END = /(?<=[^\s$])\$(?![\p{L}\p{N}_$])/u;

/** Whether it is worth a parser: prices, of which a table may be full, are not. */
function mayHoldFormula(text: string): boolean {
  const start = text.search(FORMULA_START);
  return start >= 0 && FORMULA_END.test(text.slice(start + 1));
}

/**
 * Writes formulas between single dollars in the form that is typeset, and leaves amounts of money alone. Of a text that
 * grows, a formula at its end is left out until it is complete.
 */
export function convertInlineMath(markdown: string, { streaming = false } = {}): string {
  if (!mayHoldFormula(markdown) && !(streaming && HALF_FORMULA.test(markdown))) return markdown;
  let result = "";
  let copied = 0;
  for (const { start, end } of textRanges(parseMarkdown(markdown)).sort((one, other) => one.start - other.start)) {
    if (start < copied) continue;
    const text = markdown.slice(start, end);
    result += markdown.slice(copied, start) + (text.includes("$") ? convertDollars(text) : text);
    copied = end;
  }
  if (streaming && copied === markdown.length) result = result.replace(HALF_FORMULA, "");
  return result + markdown.slice(copied);
}

function textRanges(node: SyntaxTree | ParsedNode): { start: number; end: number }[] {
  if (HOLDS_NO_MATH.has(node.type)) return [];
  if (node.type !== "text") return childrenOf(node).flatMap(textRanges);
  const { start, end } = node.position ?? {};
  return start?.offset === undefined || end?.offset === undefined ? [] : [{ start: start.offset, end: end.offset }];
}

function convertDollars(text: string): string {
  let result = "";
  let copied = 0;
  for (let open = nextDollar(text, 0); open >= 0; open = nextDollar(text, open + 1)) {
    const close = nextDollar(text, open + 1);
    if (close < 0) break;
    if (!isFormula(text, open, close)) continue;
    result += `${text.slice(copied, open)}\\(${text.slice(open + 1, close)}\\)`;
    copied = close + 1;
    open = close;
  }
  return result + text.slice(copied);
}

/** The next dollar sign that stands alone and is not escaped. */
function nextDollar(text: string, from: number): number {
  let at = text.indexOf("$", from);
  while (at >= 0 && (text[at - 1] === "$" || text[at + 1] === "$" || isEscaped(text, at)))
    at = text.indexOf("$", at + 1);
  return at;
}

function isEscaped(text: string, at: number): boolean {
  let from = at;
  while (text[from - 1] === "\\") from--;
  return (at - from) % 2 === 1;
}

function isFormula(text: string, open: number, close: number): boolean {
  const inner = text.slice(open + 1, close);
  if (!inner || inner !== inner.trim()) return false;
  if (/\d/.test(inner[0]!) && /\d/.test(text[close + 1] ?? "")) return false;
  return !/[\p{L}\p{N}_]/u.test((text[open - 1] ?? "") + (text[close + 1] ?? ""));
}
