import { createHash } from "node:crypto";
import type { Dirent } from "node:fs";
import { lstat, readdir } from "node:fs/promises";
import { join } from "node:path";

const MAX_ENTRIES = 50_000;

/** What installs, builds and programs at work write. */
const SKIPPED_FOLDERS = new Set([
  "node_modules",
  ".git",
  ".tarn",
  ".artifacts",
  "vendor",
  "tmp",
  "log",
  "logs",
  "dist",
  "build",
  "coverage",
  "target",
  "__pycache__",
  ".venv",
  "venv",
  ".next",
  ".nuxt",
  ".output",
  ".svelte-kit",
  ".astro",
  ".angular",
  ".turbo",
  ".cache",
  ".parcel-cache",
  ".vite",
  ".pytest_cache",
  ".mypy_cache",
  ".tox",
  ".gradle",
]);

/** Changes with the seed and with every file of the folder that somebody may have edited. It reads no file. */
export async function sourceRevision(seed: string, root: string | null): Promise<string> {
  const digest = createHash("sha256").update(seed);
  let entries = 0;

  async function walk(folder: string): Promise<void> {
    const found: Dirent[] = await readdir(join(root!, folder), { withFileTypes: true }).catch(() => []);
    found.sort((a, b) => (a.name < b.name ? -1 : 1));
    for (const entry of found) {
      if (++entries > MAX_ENTRIES) return;
      const path = folder ? `${folder}/${entry.name}` : entry.name;
      if (entry.isDirectory()) {
        if (!SKIPPED_FOLDERS.has(entry.name)) await walk(path);
      } else if (!/\.(?:log|pid)$/.test(entry.name)) {
        const stats = await lstat(join(root!, path)).catch(() => null);
        if (stats) digest.update(`${path}\0${stats.size}\0${stats.mtimeMs}\0`);
      }
    }
  }

  if (root !== null) await walk("");
  return digest.digest("hex");
}
