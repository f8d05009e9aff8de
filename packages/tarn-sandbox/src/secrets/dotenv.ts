const ASSIGNMENT_RE = /^[ \t]*(?:export[ \t]+)?([\w.-]+)[ \t]*(?:=|:[ \t])[ \t]*/;

/** A quoted value with nothing behind it but a comment. Otherwise the quotes are part of the value. */
const QUOTED_RE = /^(?:'([^']*)'|`([^`]*)`|"((?:[^"\\]|\\[\s\S])*)")[ \t]*(?:#.*)?(?:\n|$)/;

const ESCAPED: Record<string, string> = { n: "\n", r: "\r", '"': '"', "\\": "\\" };

/**
 * Reads the assignments of a dotenv text, one a line. A quoted value may go over several lines, and in double quotes a
 * backslash escapes. In a bare value a comment begins at a "#" behind a blank only: passwords may hold one.
 */
export function parseDotEnv(text: string): Map<string, string> {
  const values = new Map<string, string>();
  let rest = text.replace(/\r\n?/g, "\n");
  while (rest !== "") {
    const [assigned, name] = ASSIGNMENT_RE.exec(rest) ?? [];
    if (assigned !== undefined && name !== undefined) {
      rest = rest.slice(assigned.length);
      const quoted = QUOTED_RE.exec(rest);
      if (quoted) {
        const [whole, single, backtick, double = ""] = quoted;
        const unescaped = double.replace(/\\([nr"\\])/g, (_, character: string) => ESCAPED[character]!);
        values.set(name, single ?? backtick ?? unescaped);
        rest = rest.slice(whole.length);
        continue;
      }
      const line = /^.*/.exec(rest)![0];
      values.set(name, line.replace(/(?:^|[ \t])#.*$/, "").trim());
    }
    const lineEnd = rest.indexOf("\n");
    rest = lineEnd === -1 ? "" : rest.slice(lineEnd + 1);
  }
  return values;
}
