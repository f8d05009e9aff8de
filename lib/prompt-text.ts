import { readFileSync } from "node:fs";
import { join } from "node:path";
import { fillSlots } from "./text-slots.ts";

/**
 * A text that agents read, from a Markdown file named by its path below this folder. What the code decides, a limit or
 * the name of a tool, comes through the text's slots. A built program has the files beside it under the same paths.
 */
export function promptText(path: string, values: Readonly<Record<string, string | number>> = {}): string {
  const text = readFileSync(join(import.meta.dirname, path), "utf8").trim();
  const texts = Object.fromEntries(Object.entries(values).map(([name, value]) => [name, String(value)]));
  return fillSlots(path, text, texts);
}
