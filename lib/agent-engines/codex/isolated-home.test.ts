import { mkdir, readdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { expect, test } from "vitest";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { prepareIsolatedCodexHome, seedCodexModelsCache } from "./isolated-home.ts";
import { keepNewDatabases } from "./new-databases.ts";

test("an isolated home has the person's sign-in and nothing else of theirs", async () => {
  const [own, root] = [await temporaryFolder(), await temporaryFolder()];
  await writeFile(join(own, "auth.json"), "signed in");
  await writeFile(join(own, "config.toml"), "model = 'theirs'");
  await mkdir(join(own, "sessions"));

  const home = await prepareIsolatedCodexHome(root, { CODEX_HOME: own }, { modelsCachePath: join(own, "none") });
  expect(await readdir(home)).toEqual(["auth.json"]);
  expect(await readFile(join(home, "auth.json"), "utf8")).toBe("signed in");
  // A paused run finds its home again.
  expect(await prepareIsolatedCodexHome(root, { CODEX_HOME: own })).toBe(home);
});

test("a new home begins with the databases that an empty one was given before, and keeps its own", async () => {
  const [empty, kept, root] = [await temporaryFolder(), await temporaryFolder(), await temporaryFolder()];
  for (const name of ["state_5", "logs_2"]) {
    const database = new DatabaseSync(join(empty, `${name}.sqlite`));
    database.exec("PRAGMA journal_mode = WAL; CREATE TABLE threads (id)");
    database.close();
  }
  await keepNewDatabases(empty, kept);

  const options = { newDatabases: kept, modelsCachePath: join(kept, "none") };
  const home = await prepareIsolatedCodexHome(root, { CODEX_HOME: root }, options);
  expect(await readdir(home)).toEqual(["state_5.sqlite"]);
  const read = <Result>(work: (database: DatabaseSync) => Result) => {
    const database = new DatabaseSync(join(home, "state_5.sqlite"));
    const result = work(database);
    database.close();
    return result;
  };
  read((database) => database.exec("INSERT INTO threads VALUES (1)"));
  await prepareIsolatedCodexHome(root, { CODEX_HOME: root }, options);
  expect(read((database) => database.prepare("SELECT id FROM threads").all())).toHaveLength(1);
});

test.each([
  ["just fresh enough", 239_999, true],
  ["four minutes old", 240_000, false],
  ["from the future", -1, false],
])("a list of models that is %s", async (_, ageMs, isTaken) => {
  const folder = await temporaryFolder();
  const now = Date.now();
  const cachePath = join(folder, "shared.json");
  await writeFile(cachePath, JSON.stringify({ fetched_at: new Date(now - ageMs).toISOString(), models: [] }));
  expect(await seedCodexModelsCache(folder, { cachePath, now })).toBe(isTaken);
});
