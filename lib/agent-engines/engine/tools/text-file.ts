import { isUtf8 } from "node:buffer";

const BYTE_ORDER_MARK = "\u00ef\u00bb\u00bf";
const UTF_16_MARK = /^(\u00ff\u00fe|\u00fe\u00ff)/;
const UTF_8_SEQUENCE =
  /[\u00c2-\u00df][\u0080-\u00bf]|[\u00e0-\u00ef][\u0080-\u00bf]{2}|[\u00f0-\u00f4][\u0080-\u00bf]{3}/g;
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

/** How text stands in a file. */
export type TextForm = {
  isUtf8: boolean;
  lineEnd: string;
  /** The mark of UTF-8 that some files begin with, or nothing. */
  mark: string;
  /** A piece of the file as the model reads it. */
  read(piece: string): string;
  /** A model's text as it stands in the file. */
  write(text: string): string;
};

/** Goes through the whole file, so that one answer should serve all that is done with it. */
export function formOf(file: string): TextForm {
  const encoding = encodingOf(file);
  const lineEnd = hasWindowsLineEnds(file) ? "\r\n" : "\n";
  return {
    ...encoding,
    lineEnd,
    mark: file.startsWith(BYTE_ORDER_MARK) ? BYTE_ORDER_MARK : "",
    write: (text) => encoding.write(lineEnd === "\n" ? text : text.replace(/\r?\n/g, lineEnd)),
  };
}

/** New content for a file, with the encoding, the line ends and the mark at its beginning that it had. */
export function asReplacement(file: string, text: string): string {
  const { mark, write } = formOf(file);
  const whole = write(text);
  return whole.startsWith(mark) ? whole : mark + whole;
}

function encodingOf(file: string): Pick<TextForm, "isUtf8" | "read" | "write"> {
  const isWhole = isUtf8(fromByteText(file));
  if (isWhole || isMostlyUtf8(file))
    return {
      isUtf8: true,
      read: (piece) =>
        fromByteText(piece)
          .toString()
          .replace(/^\uFEFF/, ""),
      write(text) {
        if (!isWhole && text.includes("\ufffd"))
          throw new Error(
            '"\ufffd" stands for bytes of this file that are not UTF-8, and cannot be written. ' +
              "Change only the text around them, or mend them with a command.",
          );
        return toByteText(Buffer.from(text));
      },
    };
  // A file without such bytes may have an encoding in which they mean something else.
  const known = /[\u0080-\u009f]/.test(file) ? WINDOWS_CHARACTERS : "";
  return {
    isUtf8: false,
    // Each byte is a character, so that all of them can be written back.
    read: (piece) => piece.replace(/[\u0080-\u009f]/g, (byte) => WINDOWS_CHARACTERS[byte.charCodeAt(0) - 0x80]!),
    write: (text) =>
      text.replace(/[\u0080-\u009f\u0100-\u{10ffff}]/gu, (character) => {
        const place = known.indexOf(character);
        if (place >= 0) return String.fromCharCode(0x80 + place);
        throw new Error(
          `"${character}" cannot stand in this file, which is not UTF-8 but has an older encoding. ` +
            "Use other characters, or convert the file to UTF-8 first if all that reads it allows that.",
        );
      }),
  };
}

/** Whether characters of UTF-8 outnumber the bytes that belong to none. Other encodings have few of them, by chance. */
function isMostlyUtf8(file: string): boolean {
  const others = file.replace(UTF_8_SEQUENCE, "");
  const strays = others.match(/[\u0080-\u00ff]+/g)?.join("").length ?? 0;
  return file.length - others.length > 2 * strays;
}

function hasWindowsLineEnds(file: string): boolean {
  const lineFeed = file.indexOf("\n");
  return lineFeed > 0 && file[lineFeed - 1] === "\r";
}
