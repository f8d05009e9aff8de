import { constants, copyFile, mkdir, readdir, rename } from "node:fs/promises";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";

/** Codex's log tells of whoever it ran for. */
const KEPT = /^(?!logs).*\.sqlite$/;

/** Where the databases of an empty Codex home are kept in the engines' scratch folder. */
export const newDatabasesIn = (scratch: string): string => join(scratch, "codex-databases");

/** Keeps the databases of a home that nothing was done in. Its Codex has ended. */
export async function keepNewDatabases(home: string, kept: string): Promise<void> {
  await mkdir(kept, { recursive: true, mode: 0o700 });
  for (const name of await readdir(home)) {
    if (!KEPT.test(name)) continue;
    const database = new DatabaseSync(join(home, name));
    // Whole in one file, which nobody sees half written.
    database.exec("PRAGMA wal_checkpoint(TRUNCATE)");
    database.close();
    const draft = join(kept, `${name}.${process.pid}`);
    await copyFile(join(home, name), draft);
    await rename(draft, join(kept, name));
  }
}

/** Gives a new home the databases that Codex would make in it first, which takes longer than its model's first word. */
export async function takeNewDatabases(home: string, kept: string): Promise<void> {
  const names = await readdir(kept);
  const { COPYFILE_EXCL } = constants;
  await Promise.all(
    names.filter((name) => KEPT.test(name)).map((name) => copyFile(join(kept, name), join(home, name), COPYFILE_EXCL)),
  );
}
