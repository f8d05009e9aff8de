import { existsSync, globSync, mkdirSync, renameSync, rmSync, statSync, utimesSync } from "node:fs";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { build } from "vite";
import { sleep } from "#shared/waiting.ts";
import { dist, root, windowFingerprint } from "../../scripts/build.ts";

const PAGES = join(dist, "pages");
/** Another run may still show a page whose sources have changed since. */
const KEEP_MS = 60 * 60 * 1_000;
const SQLITE_BUSY = 5;

/** The folder with a page of `app/` as it is now. Whoever asks first builds it for all test files, which wait for it. */
export async function buildPage(entry: string): Promise<string> {
  const name = entry.replaceAll("/", "-");
  mkdirSync(PAGES, { recursive: true });
  const lock = await takeLock(join(PAGES, `${name}.lock`));
  try {
    const folder = join(PAGES, `${name}.${windowFingerprint().slice(0, 16)}`);
    if (!existsSync(folder)) {
      const unfinished = join(PAGES, `${name}.unfinished`);
      await build({
        configFile: join(root, "vite.config.ts"),
        logLevel: "error",
        build: { outDir: unfinished, rolldownOptions: { input: join(root, "app", entry) } },
      });
      renameSync(unfinished, folder);
    }
    const now = new Date();
    utimesSync(folder, now, now);
    for (const other of globSync(join(PAGES, `${name}.*`))) {
      if (!other.endsWith(".lock") && now.getTime() - statSync(other).mtimeMs > KEEP_MS)
        rmSync(other, { recursive: true });
    }
    return folder;
  } finally {
    lock.close();
  }
}

/** An empty database serves as the lock: the operating system frees it with its holder, however that ends. */
async function takeLock(path: string): Promise<DatabaseSync> {
  const lock = new DatabaseSync(path, { timeout: 0 });
  for (;;) {
    try {
      lock.exec("PRAGMA journal_mode = MEMORY; BEGIN EXCLUSIVE");
      return lock;
    } catch (error) {
      if ((error as { errcode?: number }).errcode !== SQLITE_BUSY) throw error;
    }
    await sleep(100);
  }
}
