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

/**
 * What a name can mean among the files that a search found: itself, else those that end so and are the nearest. Of several
 * only the person knows which one was meant.
 */
export function bestFileMatches(path: string, found: readonly { path: string; kind: string }[]): string[] {
  const files = found.flatMap((entry) => (entry.kind === "file" ? [entry.path] : []));
  if (files.includes(path)) return [path];
  const wanted = `/${path.toLowerCase()}`;
  const endings = files.filter((file) => `/${file.toLowerCase()}`.endsWith(wanted));
  const depth = (file: string) => file.split("/").length;
  const nearest = Math.min(...endings.map(depth));
  return endings.filter((file) => depth(file) === nearest);
}
