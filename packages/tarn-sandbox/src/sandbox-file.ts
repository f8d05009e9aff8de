import { readFileSync } from "node:fs";
import { join } from "node:path";

/** A file of the sandbox that is no program here, by its path below this folder. A built program has it beside itself. */
export function sandboxFile(path: string): string {
  return readFileSync(join(import.meta.dirname, path), "utf8");
}
