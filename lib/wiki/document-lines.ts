export type LineRange = {
  /** Each line after its number. */
  numberedContent: string;
  startLine: number;
  endLine: number;
  totalLines: number;
  /** There is more before or after. */
  truncated: boolean;
};

/** A document as agents read it: each line after its number. */
export function numberDocumentLines(text: string): string {
  return readDocumentLines(text).numberedContent;
}

/** Some lines of a document; of those, at least one and otherwise no more than `maxChars` hold. */
export function readDocumentLines(
  text: string,
  { startLine = 1, endLine, maxChars }: { startLine?: number; endLine?: number | undefined; maxChars?: number } = {},
): LineRange {
  const lines = text.split("\n");
  const asked = lines.slice(startLine - 1, endLine).map((line, index) => `${startLine + index}: ${line}`);
  const shown = maxChars === undefined ? asked : asked.slice(0, Math.max(1, countWithin(asked, maxChars)));
  const lastLine = Math.min(startLine - 1 + shown.length, lines.length);
  return {
    numberedContent: shown.join("\n"),
    startLine,
    endLine: lastLine,
    totalLines: lines.length,
    truncated: startLine > 1 || lastLine < lines.length,
  };
}

/** How many of the lines fit, with their line breaks. */
function countWithin(lines: readonly string[], maxChars: number): number {
  let length = -1;
  const over = lines.findIndex((line) => {
    length += line.length + 1;
    return length > maxChars;
  });
  return over < 0 ? lines.length : over;
}
