const DRIVE_LETTER = /^[a-z]:/i;
const UNPORTABLE_CHARACTERS = /[\u0000-\u001f\\]/;
const PATH_MAX_BYTES = 4_096;
const NAME_MAX_BYTES = 255;

/** Whether a path below a root means the same file on every machine, outside of Git's own folder. */
export function isRelativePath(path: string): boolean {
  return (
    byteLength(path) <= PATH_MAX_BYTES &&
    !DRIVE_LETTER.test(path) &&
    !UNPORTABLE_CHARACTERS.test(path) &&
    path
      .split("/")
      .every((name) => !["", ".", "..", ".git"].includes(name.toLowerCase()) && byteLength(name) <= NAME_MAX_BYTES)
  );
}

function byteLength(text: string): number {
  return new TextEncoder().encode(text).length;
}
