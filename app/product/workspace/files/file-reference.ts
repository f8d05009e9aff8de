import type { FileLocation } from "./file-browser-commands.ts";

const LOCATION = /(?::(\d+)(?:-(\d+))?(?::(\d+))?(?:-(\d+)(?::\d+)?)?|#L(\d+)(?:-L?(\d+))?)$/;

/** A path as a text names it, and the place that may follow it: "docs/guide.md:12-18:4", "app.ts:3:1", "app.ts#L3". */
export function splitFileReference(reference: string): { path: string; location: FileLocation } {
  const text = reference.trim().replace(/^\.\//, "");
  const found = LOCATION.exec(text);
  if (!found) return { path: text, location: {} };
  const [whole, line, end, column, laterEnd, hashLine, hashEnd] = found;
  const number = (digits: string | undefined) => (digits === undefined ? undefined : Number(digits));
  const location = {
    line: number(line ?? hashLine),
    endLine: number(end ?? laterEnd ?? hashEnd),
    column: number(column),
  };
  return { path: text.slice(0, -whole.length), location };
}

/** The file that a name means among those that a search found: itself, else the one that ends so and is the nearest. */
export function bestFileMatch(path: string, found: readonly { path: string; kind: string }[]): string | null {
  const files = found.flatMap((entry) => (entry.kind === "file" ? [entry.path] : []));
  if (files.includes(path)) return path;
  const wanted = `/${path.toLowerCase()}`;
  const endings = files.filter((file) => `/${file.toLowerCase()}`.endsWith(wanted));
  return endings.sort((one, other) => one.split("/").length - other.split("/").length)[0] ?? null;
}
