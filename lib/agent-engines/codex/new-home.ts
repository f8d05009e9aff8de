import { constants, copyFile, mkdir, readdir, readFile, rename } from "node:fs/promises";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { parseFields, textOf } from "../loose-json.ts";

/** Codex's log tells of whoever it ran for. */
const DATABASE = /^(?!logs).*\.sqlite$/;
/** The list of models that Codex got. It asks anew after five minutes. */
const MODELS = "models_cache.json";
const MODELS_MAX_AGE_MS = 240_000;

/** Where the first files of an empty Codex home are kept in the engines' scratch folder. */
export const newHomeIn = (scratch: string): string => join(scratch, "codex-new-home");

/** Keeps the first files of a home that nothing was done in. Its Codex has ended. */
export async function keepNewHome(home: string, kept: string): Promise<void> {
  await mkdir(kept, { recursive: true, mode: 0o700 });
  for (const name of await readdir(home)) {
    if (DATABASE.test(name)) {
      const database = new DatabaseSync(join(home, name));
      // Whole in one file, which nobody sees half written.
      database.exec("PRAGMA wal_checkpoint(TRUNCATE)");
      database.close();
    } else if (name !== MODELS) continue;
    const draft = join(kept, `${name}.${process.pid}`);
    await copyFile(join(home, name), draft);
    await rename(draft, join(kept, name));
  }
}

/** Gives a new home the files that Codex would make in it first, which takes longer than its model's first word. */
export async function takeNewHome(home: string, kept: string, now = Date.now()): Promise<void> {
  const names = await readdir(kept);
  const taken = names.map(async (name) => {
    const source = join(kept, name);
    if (DATABASE.test(name)) await copyFile(source, join(home, name), constants.COPYFILE_EXCL);
    if (name === MODELS && isFresh(await readFile(source, "utf8"), now)) await copyFile(source, join(home, name));
  });
  // A home that a run comes back to has its own.
  await Promise.allSettled(taken);
}

function isFresh(models: string, now: number): boolean {
  const age = now - Date.parse(textOf(parseFields(models)?.["fetched_at"]) ?? "");
  return age >= 0 && age < MODELS_MAX_AGE_MS;
}
