import { isUtf8 } from "node:buffer";

const BYTE_ORDER_MARK = "\u00ef\u00bb\u00bf";
const UTF_16_MARK = /^(\u00ff\u00fe|\u00fe\u00ff)/;
/** As far as Git looks for the same. */
const LOOKED_AT = 8_000;
/** What the bytes 0x80 to 0x9f mean in Windows-1252. Latin-1, otherwise the same, has nothing readable there. */
const WINDOWS_CHARACTERS = "€\u0081‚ƒ„…†‡ˆ‰Š‹Œ\u008dŽ\u008f\u0090‘’“”•–—˜™š›œ\u009džŸ";

/** Fails for a file that is no text, or none that can be edited. */
export function assertText(path: string, bytes: Uint8Array): void {
  if (UTF_16_MARK.test(toByteText(bytes.subarray(0, 2))))
    throw new Error(`${path} is text in UTF-16. Read and change it with commands, such as iconv.`);
  if (bytes.subarray(0, LOOKED_AT).includes(0)) throw new Error(`${path} is a binary file of ${bytes.length} bytes.`);
}

/**
 * A file with one character for each byte. What is replaced in it leaves every other byte as it was, whatever the file's
 * encoding.
 */
export const toByteText = (bytes: Uint8Array) => Buffer.from(bytes).toString("latin1");
export const fromByteText = (text: string) => Buffer.from(text, "latin1");

/** A file as the model reads it. Without UTF-8 each byte is a character, so that all of them can be written back. */
export function readableText(file: string): string {
  const bytes = fromByteText(file);
  if (isUtf8(bytes)) return bytes.toString().replace(/^\uFEFF/, "");
  return file.replace(/[\u0080-\u009f]/g, (byte) => WINDOWS_CHARACTERS[byte.charCodeAt(0) - 0x80]!);
}

/** A model's text as it stands in the file: with the encoding and the line ends that the file has. */
export function asIn(file: string, text: string): string {
  return encodedAs(file, withLineEndsOf(file, text));
}

/** New content for a file, as `asIn` gives it, and with the mark at its beginning that it had. */
export function asReplacement(file: string, text: string): string {
  return asWhole(file, withLineEndsOf(file, text));
}

/** The whole text of a file after a change, as it stands there. Line ends stay as they are given. */
export function asWhole(file: string, text: string): string {
  const whole = encodedAs(file, text);
  const lostMark = file.startsWith(BYTE_ORDER_MARK) && !whole.startsWith(BYTE_ORDER_MARK);
  return lostMark ? BYTE_ORDER_MARK + whole : whole;
}

function encodedAs(file: string, text: string): string {
  if (isUtf8(fromByteText(file))) return toByteText(Buffer.from(text));
  // A file without such bytes may have an encoding in which they mean something else.
  const known = /[\u0080-\u009f]/.test(file) ? WINDOWS_CHARACTERS : "";
  return text.replace(/[\u0080-\u009f\u0100-\u{10ffff}]/gu, (character) => {
    const place = known.indexOf(character);
    if (place >= 0) return String.fromCharCode(0x80 + place);
    throw new Error(
      `"${character}" cannot stand in this file, which is not UTF-8 but has an older encoding. ` +
        "Use other characters, or convert the file to UTF-8 first if all that reads it allows that.",
    );
  });
}

function withLineEndsOf(file: string, text: string): string {
  return hasWindowsLineEnds(file) ? text.replace(/\r?\n/g, "\r\n") : text;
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
