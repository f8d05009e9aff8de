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

/** Some lines of a document: the first one, and as many of the others as fit into `maxBytes` of JSON. */
export function readDocumentLines(
  text: string,
  { startLine = 1, endLine, maxBytes }: { startLine?: number; endLine?: number | undefined; maxBytes?: number } = {},
): LineRange {
  const lines = text.split("\n");
  const asked = lines.slice(startLine - 1, endLine).map((line, index) => `${startLine + index}: ${line}`);
  const shown = maxBytes === undefined ? asked : asked.slice(0, Math.max(1, countWithin(asked, maxBytes)));
  const lastLine = Math.min(startLine - 1 + shown.length, lines.length);
  return {
    numberedContent: shown.join("\n"),
    startLine,
    endLine: lastLine,
    totalLines: lines.length,
    truncated: startLine > 1 || lastLine < lines.length,
  };
}

/** How many of these fit into so many bytes of JSON. */
export function countWithin(items: readonly unknown[], maxBytes: number): number {
  let size = 0;
  const over = items.findIndex((item) => {
    // The quotes of a line stand for its break.
    size += Buffer.byteLength(JSON.stringify(item));
    return size > maxBytes;
  });
  return over < 0 ? items.length : over;
}
