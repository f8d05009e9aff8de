import { cutText } from "./cut-text.ts";

const FENCE = /^[ \t]*(?:`{3,}[^`\n]*|~{3}.*)$/gm;
const THEMATIC_BREAK = /^[ \t]*([-*_])(?:[ \t]*\1){2,}[ \t]*$/gm;
const LINE_MARKS = /^(?:[ \t]*(?:#{1,6}[ \t]|>[ \t>]*|(?:[-*+]|\d{1,9}[.)])[ \t](?:\[[ xX]\][ \t])?))+/gm;
const CODE = /(`+)([^`]|[^`][\s\S]*?[^`])\1(?!`)/g;
const IMAGE_OR_LINK = /!?\[([^\]]*)\]\((?:[^()]|\([^()]*\))*\)/g;
const AUTOLINK = /<(https?:\/\/[^\s<>]+)>/gi;
const STRONG_OR_STRUCK = /(\*\*|__|~~)(?=\S)([\s\S]*?\S)\1/g;
const EMPHASIS = /(?<![\w*])\*(?![\s*])([^*]*[^\s*])\*(?![\w*])/g;

/** The same text with the words of its links alone. */
export const linksAsWords = (text: string): string => text.replace(IMAGE_OR_LINK, "$1");

/** One line of plain text that tells what a markdown text begins with, at most `max` characters long. */
export function plainTextPreview(text: string, max = 140): string {
  const code: string[] = [];
  const plain = cutText(text, 8 * max)
    .replace(FENCE, "")
    .replace(THEMATIC_BREAK, "")
    .replace(LINE_MARKS, "")
    // What stands in code means itself, so it sits out the rest behind a character of no meaning.
    .replace(CODE, (_span, _ticks, content: string) => `\uE000${code.push(content) - 1}\uE000`)
    .replace(IMAGE_OR_LINK, "$1")
    .replace(IMAGE_OR_LINK, "$1") // around an image there can be a link
    .replace(AUTOLINK, "$1")
    .replace(STRONG_OR_STRUCK, "$2")
    .replace(EMPHASIS, "$1")
    .replace(/\uE000(\d+)\uE000/g, (_mark, index: string) => code[Number(index)] ?? "")
    .replace(/\s+/g, " ")
    .trim();
  const characters = [...plain];
  if (characters.length <= max) return plain;
  return `${characters
    .slice(0, max - 1)
    .join("")
    .trimEnd()}…`;
}
