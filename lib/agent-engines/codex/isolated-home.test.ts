/*
 * Checks on real temporary folders what a Codex home contains after it is prepared. The first test
 * covers the sign-in, the second the databases passed on by `keepNewHome`, and the last the age
 * limit for the list of models. Two of them prepare the same home twice, since a second call must
 * leave what is there intact.
 */
import { mkdir, readdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { expect, test } from "vitest";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { prepareIsolatedCodexHome } from "./isolated-home.ts";
import { keepNewHome, takeNewHome } from "./new-home.ts";

test("an isolated home has the person's sign-in and nothing else of theirs", async () => {
  const [own, root] = [await temporaryFolder(), await temporaryFolder()];
  await writeFile(join(own, "auth.json"), "signed in");
  await writeFile(join(own, "config.toml"), "model = 'theirs'");
  await mkdir(join(own, "sessions"));

  // `CODEX_HOME` decides whose sign-in is linked. The settings and sessions beside it must not
  // show up in the new home.
  const home = await prepareIsolatedCodexHome(root, { CODEX_HOME: own });
  expect(await readdir(home)).toEqual(["auth.json"]);
  expect(await readFile(join(home, "auth.json"), "utf8")).toBe("signed in");
  // A paused run finds its home again.
  expect(await prepareIsolatedCodexHome(root, { CODEX_HOME: own })).toBe(home);
});

test("a new home begins with the databases that an empty one was given before, and keeps its own", async () => {
  const [empty, kept, root] = [await temporaryFolder(), await temporaryFolder(), await temporaryFolder()];
  // Both are valid databases, but names that begin with `logs` are not kept, so only `state_5` may
  // arrive.
  for (const name of ["state_5", "logs_2"]) {
    const database = new DatabaseSync(join(empty, `${name}.sqlite`));
    database.exec("PRAGMA journal_mode = WAL; CREATE TABLE threads (id)");
    database.close();
  }
  await keepNewHome(empty, kept);

  // `root` holds no `auth.json`, so no sign-in joins the listing.
  const home = await prepareIsolatedCodexHome(root, { CODEX_HOME: root }, { newHome: kept });
  expect(await readdir(home)).toEqual(["state_5.sqlite"]);
  const read = <Result>(work: (database: DatabaseSync) => Result) => {
    const database = new DatabaseSync(join(home, "state_5.sqlite"));
    const result = work(database);
    database.close();
    return result;
  };
  read((database) => database.exec("INSERT INTO threads VALUES (1)"));
  // The kept database has an empty table. Copying it over the home's own would lose the row just
  // inserted, and the count below would be 0.
  await prepareIsolatedCodexHome(root, { CODEX_HOME: root }, { newHome: kept });
  expect(read((database) => database.prepare("SELECT id FROM threads").all())).toHaveLength(1);
});

// The limit itself is excluded: an age of 239,999 ms passes and 240,000 does not. A negative age
// means a time stamp ahead of the clock and is refused too.
test.each([
  ["just fresh enough", 239_999, true],
  ["four minutes old", 240_000, false],
  ["from the future", -1, false],
])("a list of models that is %s", async (_, ageMs, isTaken) => {
  const [empty, kept, home] = [await temporaryFolder(), await temporaryFolder(), await temporaryFolder()];
  // One instant serves for both the time stamp and the check, so the ages are exact to the
  // millisecond however long the file work takes.
  const now = Date.now();
  const models = JSON.stringify({ fetched_at: new Date(now - ageMs).toISOString(), models: [] });
  await writeFile(join(empty, "models_cache.json"), models);
  await keepNewHome(empty, kept);
  await takeNewHome(home, kept, now);
  expect(await readdir(home)).toEqual(isTaken ? ["models_cache.json"] : []);
});
