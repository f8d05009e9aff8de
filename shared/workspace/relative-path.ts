const DRIVE_LETTER = /^[a-z]:/i;
const UNPORTABLE_CHARACTERS = /[\u0000-\u001f\\]/;
const PATH_MAX_BYTES = 4_096;
const NAME_MAX_BYTES = 255;

const encoder = new TextEncoder();

/** Whether a path below a root means the same file on every machine, outside of Git's own folder. */
export function isRelativePath(path: string): boolean {
  return isPortable(path) && fits(path, PATH_MAX_BYTES) && path.split("/").every(isName);
}

/** Whether nothing in a path or a link's target is read differently on another machine. */
export function isPortable(path: string): boolean {
  return !DRIVE_LETTER.test(path) && !UNPORTABLE_CHARACTERS.test(path);
}

function isName(name: string): boolean {
  return !["", ".", "..", ".git"].includes(withoutInvisible(name).toLowerCase()) && fits(name, NAME_MAX_BYTES);
}

/** The name or path without the characters that an old Mac disk passes over, so that ".g\u200cit" is ".git" there. */
export function withoutInvisible(path: string): string {
  return /[^\0-\x7f]/.test(path) ? path.replace(/\p{Cf}/gu, "") : path;
}

function fits(text: string, bytes: number): boolean {
  // A unit of a text takes three bytes at most, so short ones need no counting.
  return text.length * 3 <= bytes || encoder.encode(text).length <= bytes;
}
