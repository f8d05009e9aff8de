import { mkdir, readdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { prepareIsolatedCodexHome, seedCodexModelsCache } from "./isolated-home.ts";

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
