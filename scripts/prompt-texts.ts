import { copyFileSync, globSync, mkdirSync, utimesSync } from "node:fs";
import { dirname, join, relative } from "node:path";
import { fileURLToPath } from "node:url";

const root = fileURLToPath(new URL("..", import.meta.url));

/** What `promptText` reads: it stands in the same places beside a built program as in `lib/`. */
export const promptTexts = "lib/**/texts/*.md";

export function copyPromptTexts(folder: string): void {
  const now = new Date();
  for (const file of globSync(promptTexts, { cwd: root })) {
    const copy = join(folder, relative("lib", file));
    mkdirSync(dirname(copy), { recursive: true });
    copyFileSync(join(root, file), copy);
    utimesSync(copy, now, now);
  }
}
