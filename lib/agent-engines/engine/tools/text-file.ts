const BYTE_ORDER_MARK = "\u00ef\u00bb\u00bf";
/** As far as Git looks for the same. */
const LOOKED_AT = 8_000;

export function isBinary(bytes: Uint8Array): boolean {
  return bytes.subarray(0, LOOKED_AT).includes(0);
}

/**
 * A file with one character for each byte. What is replaced in it leaves every other byte as it was, whatever the file's
 * encoding.
 */
export const toByteText = (bytes: Uint8Array) => Buffer.from(bytes).toString("latin1");
export const fromByteText = (text: string) => Buffer.from(text, "latin1");

/** A model's text as it stands in the file: with the line ends that the file has. */
export function asIn(file: string, text: string): string {
  const bytes = toByteText(Buffer.from(text));
  return hasWindowsLineEnds(file) ? bytes.replace(/\r?\n/g, "\r\n") : bytes;
}

/** New content for a file, with the line ends and the mark at its beginning that it had. */
export function asReplacement(file: string, text: string): string {
  const replacement = asIn(file, text);
  const lostMark = file.startsWith(BYTE_ORDER_MARK) && !replacement.startsWith(BYTE_ORDER_MARK);
  return lostMark ? BYTE_ORDER_MARK + replacement : replacement;
}

function hasWindowsLineEnds(file: string): boolean {
  const lineFeed = file.indexOf("\n");
  return lineFeed > 0 && file[lineFeed - 1] === "\r";
}

/** How many lines a change added and took away, apart from what is alike at both ends. */
export function countLines(before: string, after: string): { additions: number; deletions: number } {
  const old = linesOf(before);
  const now = linesOf(after);
  const most = Math.min(old.length, now.length);
  let head = 0;
  while (head < most && old[head] === now[head]) head++;
  let tail = 0;
  while (tail < most - head && old.at(-1 - tail) === now.at(-1 - tail)) tail++;
  return { additions: now.length - head - tail, deletions: old.length - head - tail };
}

function linesOf(text: string): string[] {
  return text === "" ? [] : text.replace(/\n$/, "").split("\n");
}
