import { copyFileSync, globSync, mkdirSync, utimesSync } from "node:fs";
import { dirname, join, relative } from "node:path";
import { fileURLToPath } from "node:url";

const root = fileURLToPath(new URL("..", import.meta.url));

/** What `promptText` reads: it stands in the same places beside a built program as in `lib/`. */
export const promptTexts = "lib/**/texts/*.md";
/** What `sandboxFile` reads, likewise. */
export const sandboxFiles = "packages/tarn-sandbox/src/**/{Dockerfile,dispatcher.ts,*.{html,md,py,sh,sql,xml}}";

export function copyPromptTexts(folder: string): void {
  copyFiles(promptTexts, "lib", folder);
}

export function copySandboxFiles(folder: string): void {
  copyFiles(sandboxFiles, "packages/tarn-sandbox/src", folder);
}

function copyFiles(files: string, from: string, folder: string): void {
  const now = new Date();
  for (const file of globSync(files, { cwd: root })) {
    const copy = join(folder, relative(from, file));
    mkdirSync(dirname(copy), { recursive: true });
    copyFileSync(join(root, file), copy);
    utimesSync(copy, now, now);
  }
}
