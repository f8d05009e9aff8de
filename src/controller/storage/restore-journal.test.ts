/*
 * Exercises recovery on real folders in a temporary parent, laid out as a restore that stopped
 * midway leaves them. One helper builds the shared starting state: old data set aside, no data
 * directory, and a journal naming the set-aside folder. The tests alter that state, run the
 * recovery and compare what is left on disk, so that a refusal is seen to keep the journal as well
 * as the data.
 */
import { link, mkdir, readdir, readFile, rename, rm, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { recoverInterruptedRestore, restoreJournalPath } from "./restore-journal.ts";

/**
 * Has to fit REPLACED_DATA, with 36 hex digits or hyphens after the prefix. Otherwise the journal
 * would be refused as invalid before any folder is looked at.
 */
const previous = "controller-before-restore-11111111-2222-4333-8444-555555555555";
const unsafe = "The app-data restore journal is unsafe. Existing data was retained.";
const invalid = "The app-data restore journal is invalid. Existing data was retained.";

/** A restore that stopped after the data directory was moved aside. */
async function interruptedRestore() {
  const parent = await temporaryFolder();
  const dataDir = join(parent, "controller");
  const journal = restoreJournalPath(dataDir);
  await mkdir(join(parent, previous));
  await writeFile(join(parent, previous, "data"), "old");
  await writeFile(journal, JSON.stringify({ version: 1, previous }));
  return { parent, dataDir, journal };
}

test("a restore that stopped halfway is undone", async () => {
  const { parent, dataDir } = await interruptedRestore();
  await recoverInterruptedRestore(dataDir);
  expect(await readdir(parent)).toEqual(["controller"]);
  expect(await readFile(join(dataDir, "data"), "utf8")).toBe("old");
  // With the journal gone, a second call returns at once, so recovery can run at every start.
  await recoverInterruptedRestore(dataDir);
});

// An existing data directory settles both cases alike: only the journal goes, and the set-aside
// folder stays beside it.
test("a restore that had not begun or had finished keeps the data directory", async () => {
  const { parent, dataDir } = await interruptedRestore();
  await mkdir(dataDir);
  await writeFile(join(dataDir, "data"), "restored");
  await recoverInterruptedRestore(dataDir);
  expect((await readdir(parent)).sort()).toEqual(["controller", previous]);
  expect(await readFile(join(dataDir, "data"), "utf8")).toBe("restored");
});

// The unsafe cases fail on what lstat tells, before the journal is read; the invalid ones fail on
// the schema. 4,097 bytes is one over the limit.
test.each([
  ["of more than 4,096 bytes", unsafe, (path: string) => writeFile(path, " ".repeat(4097))],
  ["with a second name", unsafe, (path: string) => link(path, `${path}-2`)],
  [
    "that is a symbolic link",
    unsafe,
    async (path: string) => {
      await rename(path, `${path}-2`);
      await symlink(`${path}-2`, path);
    },
  ],
  ["of another version", invalid, (path: string) => writeFile(path, JSON.stringify({ version: 2, previous }))],
  [
    "that leads elsewhere",
    invalid,
    (path: string) => writeFile(path, JSON.stringify({ version: 1, previous: `../${previous}` })),
  ],
])("a journal %s changes nothing", async (_, message, spoil) => {
  const { parent, dataDir, journal } = await interruptedRestore();
  await spoil(journal);
  // Taken after the spoiling, which may itself add a name to the folder.
  const before = await readdir(parent);
  await expect(recoverInterruptedRestore(dataDir)).rejects.toThrow(message);
  expect(await readdir(parent)).toEqual(before);
});

test("folders that are links are not swapped", async () => {
  const { parent, dataDir, journal } = await interruptedRestore();
  await symlink(join(parent, previous), dataDir);
  await expect(recoverInterruptedRestore(dataDir)).rejects.toThrow("The restored app-data folder is unsafe.");
  await rm(dataDir);
  // Now neither folder exists under its expected name, so lstat itself throws and the journal
  // stays.
  await rename(join(parent, previous), join(parent, "elsewhere"));
  await expect(recoverInterruptedRestore(dataDir)).rejects.toThrow("ENOENT");
  await symlink(join(parent, "elsewhere"), join(parent, previous));
  await expect(recoverInterruptedRestore(dataDir)).rejects.toThrow(
    "The preserved app-data folder is unsafe. Restore was not continued.",
  );
  expect(await readFile(journal, "utf8")).toContain(previous);
});
