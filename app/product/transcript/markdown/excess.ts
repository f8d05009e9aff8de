import type { SyntaxTree } from "@markmend/ast";

/** Quotes and lists within each other. Each costs a part of every line below it, and of the stack when it is drawn. */
const MOST_LEVELS = 32;
/** Signs of formatting in one paragraph, each of which a parser holds against those before it. */
const MOST_SIGNS = 1_000;

const SIGNS = "\\`*_~[]<$>-+.)";
const FORMATTING = /[\\`*_~[\]<$]/g;
/** Characters that no text holds stand for signs that are to be read as they are. */
const FIRST_STAND_IN = 0xfdd0;
const STAND_INS = /[\ufdd0-\ufddd]/g;
const standIn = (sign: string) => String.fromCharCode(FIRST_STAND_IN + SIGNS.indexOf(sign));

const QUOTED = String.raw`^[ \t>]*`;
const BLANK = new RegExp(`${QUOTED}$`);
/** An item, a heading or a definition: no matter how many there are, each is read for itself. */
const OWN_TEXT = new RegExp(`${QUOTED}(?:[-*+]|\\d{1,9}[.)]|#{1,6}|\\[[^\\]]+\\]:)(?:\\s|$)`);
const RULER = new RegExp(`${QUOTED}([-*])(?:[ \\t]*\\1){2,}[ \\t]*$`);
const TABLE_RULER = new RegExp(`${QUOTED}(?=.*\\|)(?=.*-)[|: \\t-]+$`);
/** Where code and formulas begin and end: what is in them is shown as it is in any case. */
const FENCE = new RegExp(`${QUOTED}(?:(?:[-*+]|\\d{1,9}[.)])[ \\t]+)*(?:\`{3,}[^\`]*|~{3}.*|\\$\\$|\\\\[[\\]])$`);
const MARKUP = /^ {0,3}<\/?(?:center|details|div|h[1-6]|li|[ou]l|p|section|summary|t(?:able|body|d|h|head|r))\b/i;
const MARKER = /[ \t]*(?:>|[-*+](?=\s|$)|\d{1,9}[.)](?=\s|$))/y;

/**
 * The text with so much formatting that a parser would take seconds for it, or fail, marked as plain. Every character
 * keeps its place. A tree that was read from it shows the text as it was written through `asWritten`.
 */
export function withoutExcess(text: string): string {
  const lines = text.split("\n");
  const levels: number[] = [];
  let paragraph = 0;
  let signs = 0;
  let isTable = false;
  let isMarkup = false;

  const endParagraph = (end: number) => {
    for (let index = paragraph; signs > MOST_SIGNS && !isMarkup && index < end; index++) {
      lines[index] = lines[index]!.replace(FORMATTING, standIn);
    }
    paragraph = end;
    signs = 0;
  };

  for (const [index, line] of lines.entries()) {
    if (!RULER.test(line)) lines[index] = withoutDeepLevels(line, levels);
    if (BLANK.test(line)) {
      endParagraph(index);
      isTable = isMarkup = false;
    } else if (FENCE.test(line)) {
      endParagraph(index);
      paragraph++;
    } else {
      if (isTable || OWN_TEXT.test(line)) endParagraph(index);
      isTable ||= TABLE_RULER.test(line);
      if (signs === 0 && index === paragraph) isMarkup ||= MARKUP.test(line);
      signs += line.match(FORMATTING)?.length ?? 0;
    }
  }
  endParagraph(lines.length);
  return lines.join("\n");
}

/** `levels` are the columns of the quotes and lists that the lines before have begun. */
function withoutDeepLevels(line: string, levels: number[]): string {
  MARKER.lastIndex = 0;
  while (MARKER.test(line)) {
    const at = MARKER.lastIndex - 1;
    if (line[at] === ">" && levels.includes(at)) continue;
    while (levels.length > 0 && levels.at(-1)! >= at) levels.pop();
    if (levels.length === MOST_LEVELS) return line.slice(0, at) + standIn(line[at]!) + line.slice(at + 1);
    levels.push(at);
  }
  return line;
}

/** The tree of such a text, with the signs that were marked as plain. */
export const asWritten = (tree: SyntaxTree, text: string): SyntaxTree =>
  text.search(STAND_INS) < 0 ? tree : (withSigns(tree) as SyntaxTree);

function withSigns(part: unknown): unknown {
  if (typeof part === "string") return part.replace(STAND_INS, signOf);
  if (Array.isArray(part)) return part.map(withSigns);
  if (typeof part !== "object" || !part) return part;
  return Object.fromEntries(Object.entries(part).map(([key, value]) => [key, withSigns(value)]));
}

const signOf = (character: string) => SIGNS[character.charCodeAt(0) - FIRST_STAND_IN]!;
