import { MCP_ENV_NAME, MCP_HEADER_NAME, MCP_LIMITS } from "#shared/mcp/limits.ts";

const LINES = {
  headers: { separator: ":", name: MCP_HEADER_NAME, advice: "write each header as Name: value." },
  environment: { separator: "=", name: MCP_ENV_NAME, advice: "write each variable as NAME=value." },
};

type KeyValues = { values: Record<string, string>; error?: never } | { error: string; values?: never };

/** Names and values, one pair a line. Empty lines and those that begin with # do not count. */
export function parseKeyValueLines(text: string, kind: keyof typeof LINES): KeyValues {
  const { separator, name: pattern, advice } = LINES[kind];
  const values = new Map<string, string>();
  for (const [index, line] of text.split(/\r?\n/).entries()) {
    const pair = line.trim();
    if (pair === "" || pair.startsWith("#")) continue;
    const end = pair.indexOf(separator);
    const name = pair.slice(0, Math.max(end, 0)).trim();
    if (!pattern.test(name)) return { error: `Line ${index + 1}: ${advice}` };
    values.set(name, pair.slice(end + 1).trim());
  }
  return { values: Object.fromEntries(values) };
}

const WORD = /(?:[^\s"'\\]|\\.|'[^']*'|"(?:[^"\\]|\\.)*")+/g;
const QUOTED = /'([^']*)'|"((?:[^"\\]|\\.)*)"|\\(.)/g;

/** The program and its arguments, split as a shell does it. Nothing else of a shell happens to them. */
export function commandParts(text: string): { parts: string[]; error?: never } | { error: string; parts?: never } {
  if (text.replace(WORD, "").trim() !== "") return { error: "A quotation mark or a backslash stands alone." };
  const parts = (text.match(WORD) ?? []).map((word) =>
    word.replace(
      QUOTED,
      (_, single?: string, double?: string, escaped?: string) =>
        single ?? double?.replace(/\\(["\\$`])/g, "$1") ?? escaped ?? "",
    ),
  );
  if (parts.some((part) => part.trim() === "")) return { error: "A part of the command is empty." };
  if (parts.length > MCP_LIMITS.commandParts || parts.some((part) => part.length > MCP_LIMITS.commandPart)) {
    const { commandPart, commandParts } = MCP_LIMITS;
    return { error: `Use at most ${commandParts} parts of ${commandPart} characters each.` };
  }
  return { parts };
}

/** A command on one line, in which each part can be told from the next. */
export function commandText(parts: readonly string[]): string {
  return parts.map((part) => (/^[\w@%+=:,./-]+$/.test(part) ? part : JSON.stringify(part))).join(" ");
}

/** A text of somebody else as it is: with a name for each character that is not seen, or that turns others around. */
export function unmasked(text: string): string {
  return text.replace(/[\p{Cc}\p{Cf}]/gu, (character) => `\\u{${character.codePointAt(0)!.toString(16)}}`);
}
