import { cutText } from "#shared/cut-text.ts";

/** What an agent wrote as a call's arguments: any of them may be missing, or be something else than it should. */
export type ToolArguments = Readonly<Record<string, unknown>>;

export const textArgument = (args: ToolArguments, name: string): string | undefined => {
  const value = args[name];
  return typeof value === "string" ? value : undefined;
};

/** The first of these arguments that holds a text with something in it. */
export const pickText = (args: ToolArguments, ...names: string[]): string | undefined =>
  names.map((name) => textArgument(args, name)).find(Boolean);

/** A value where one word is expected. An object's own `toString` is the agent's as well. */
export const wordOf = (value: unknown): string =>
  typeof value === "object" && value !== null ? JSON.stringify(value) : String(value);

export const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === "object" && value !== null && !Array.isArray(value);

/** A value as far as it fits into a line. */
export function oneLine(text: string, length = 80): string {
  const line = text.trim().replace(/\s+/g, " ");
  return line.length > length ? `${cutText(line, length - 1).trimEnd()}…` : line;
}

/** A path without the folder of the workspace, and with its last folders only when it is long. */
export function shortPath(path: string, length = 60): string {
  const inside = path.replace(/^\/workspace\/|^\.\//, "");
  if (inside.length <= length) return inside;
  const segments = inside.split("/");
  let short = segments.pop()!;
  while (segments.length > 0 && segments.at(-1)!.length + short.length < length - 2)
    short = `${segments.pop()}/${short}`;
  return segments.length > 0 ? `…/${short}` : short;
}

/** "set_thread_title" and "setThreadTitle" as words. */
export function humanize(identifier: string): string {
  const words = identifier
    .replace(/([a-z\d])([A-Z])/g, "$1 $2")
    .replace(/[_\-./:]+/g, " ")
    .trim()
    .toLowerCase();
  return words.charAt(0).toUpperCase() + words.slice(1);
}

const TELLING = ["title", "name", "query", "q", "path", "url", "message", "text", "prompt", "goal", "slug", "id"];

/** The argument that says most of what a call is about. */
export function argumentSummary(args: ToolArguments): string | null {
  const texts = Object.keys(args).filter((name) => textArgument(args, name)?.trim());
  const told = pickText(args, ...TELLING) ?? (texts.length === 1 ? textArgument(args, texts[0]!) : undefined);
  return told?.trim() ? oneLine(told) : null;
}

export function asJson(value: unknown): string {
  return JSON.stringify(value, null, 2) ?? "";
}
