const SIGNS: Readonly<Record<string, number>> = { a: 7, b: 8, t: 9, n: 10, v: 11, f: 12, r: 13 };

/** A file's name as it is. Git puts names in quotes where they hold more than plain letters, byte by byte in octal. */
export function unquotedName(text: string): string {
  const quoted = /^"(.*)"$/.exec(text)?.[1];
  if (quoted === undefined) return text;
  const bytes = Array.from(quoted.matchAll(/\\([0-7]{3})|\\(.)|([^\\]+)/g), ([, octal, sign, plain]) => {
    if (octal) return [Number.parseInt(octal, 8)];
    if (sign && Object.hasOwn(SIGNS, sign)) return [SIGNS[sign]!];
    return [...new TextEncoder().encode(sign ?? plain)];
  });
  return new TextDecoder().decode(Uint8Array.from(bytes.flat()));
}

/** The old and the new name in a section's first line. */
export function namesOfSection(line: string): { oldName: string; newName: string } | null {
  const quoted = String.raw`"(?:\\.|[^"\\])*"`;
  const [, one, other] = new RegExp(`^diff --git (${quoted}|a/.*) (${quoted}|b/.*)$`).exec(line) ?? [];
  return one && other ? { oldName: sideName(one), newName: sideName(other) } : null;
}

/** The name of one side, which Git writes below a folder `a` or `b`. */
export const sideName = (text: string): string => unquotedName(text).replace(/^[ab]\//, "");
