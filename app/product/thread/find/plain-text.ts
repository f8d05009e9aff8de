const RULES: readonly (readonly [RegExp, string])[] = [
  // Lines that open or close code, and rows that only part a table's head from its body.
  [/^[ \t]*(?:`{3,}|~{3,}).*(?:\n|$)/gm, ""],
  [/^(?=.*\|)(?=.*-)[ \t|:-]+(?:\n|$)/gm, ""],
  [/!?\[([^\]]*)\]\([^)]*\)/g, "$1"],
  [/^ {0,3}#{1,6}[ \t]+/gm, ""],
  [/^[ \t]*(?:> ?)+/gm, ""],
  [/^[ \t]*(?:[-*+]|\d+[.)])[ \t]+(?:\[[ xX]\][ \t]+)?/gm, ""],
  [/\*\*|__|~~|`/g, ""],
  [/\|/g, " "],
];

/** A markdown text nearly as it reads once it is drawn. */
export function toPlainText(markdown: string): string {
  return RULES.reduce((text, [pattern, replacement]) => text.replace(pattern, replacement), markdown);
}

const MARKS = /\*\*|__|~~|`/g;

/**
 * What a person looks for, as a global pattern. Marks may be there or not: a drawn `__init__` keeps them, and the plain
 * text of the same answer has lost them.
 */
export function findPattern(query: string): RegExp {
  const hasMore = query.replace(MARKS, "").trim() !== "";
  const source = query
    .split(hasMore ? /(\*\*|__|~~|`|\s+|\|)/ : /(?!)/)
    .map((piece, index) => {
      if (index % 2 === 0) return escaped(piece);
      if (piece === "|") return "[|\\s]";
      return piece.trim() === "" ? "\\s+" : `(?:${escaped(piece)})?`;
    })
    .join("");
  return new RegExp(source, "gi");
}

const escaped = (text: string) => text.replace(/[.*+?^${}()|[\]\\]/g, "\\$&");
