import { randomUUID } from "node:crypto";
import { mkdir, readdir, rename, rm, symlink } from "node:fs/promises";
import { basename, dirname, join, resolve } from "node:path";
import type { MaintenanceResult } from "#ipc/maintenance.ts";
import { contains, lstatIfPresent, mapConcurrent, syncDirectory } from "../base/paths.ts";
import { replaceFile } from "../base/replace-file.ts";
import { Connection } from "../storage/connection.ts";
import { Database } from "../storage/database.ts";
import { restoreJournalPath } from "../storage/restore-journal.ts";
import { makeRepository } from "../wiki/wiki-repositories.ts";
import { checkDatabase, checkUnused, makePortable } from "./app-database.ts";
import { AT_ONCE, copyRegular, ordinaryDirectory, syncDirectories, syncFile } from "./files.ts";
import type { Manifest } from "./manifest.ts";
import { DATABASE } from "./manifest.ts";
import { settleIn } from "./settle-in.ts";
import { validateBackup } from "./validate-backup.ts";

const IN_WIKI_REPOSITORY = /^wiki\/[^/]+\/./;
const WIKI_REPOSITORY = /^wiki\/[^/]+\.git$/;
/**
 * The pages of the wiki and their history. Hooks and settings of its repositories are made anew: with them Git would
 * start programs on this Mac, and anybody may have written a backup.
 */
const WIKI_DATA =
  /^wiki\/[^/]+\/(?:packed-refs|refs(?:\/heads(?:\/main)?)?|objects(?:\/(?:info|pack|[\da-f]{2})(?:\/[^/]+)?)?)$/;
const STAGING = /^\.restore-[0-9a-f-]{36}(?:-migration-backups)?$/;

/**
 * Puts a backup in the place of the data directory, and keeps the old one beside it. The new one is built aside and comes
 * in with a rename, so that a start at any moment finds one of the two, whole.
 */
export async function restoreBackup(folders: {
  dataDir: string;
  source: string;
}): Promise<MaintenanceResult<"restoreBackup">> {
  const dataDir = resolve(folders.dataDir);
  const source = resolve(folders.source);
  await ordinaryDirectory(dataDir);
  if (contains(dataDir, source) || contains(source, dataDir))
    throw new Error("Choose a backup folder separate from the current app data.");
  const manifest = await validateBackup(source);
  await checkUnused(dataDir);

  await removeLeftRestores(dataDir);
  const parent = dirname(dataDir);
  const id = randomUUID();
  const staging = join(parent, `.restore-${id}`);
  try {
    await build(staging, source, manifest, dataDir);
    const previousPath = join(parent, `controller-before-restore-${id}`);
    await swap({ dataDir, staging, previousPath });
    return { previousPath };
  } finally {
    // After the swap the first one is gone already.
    for (const left of [staging, `${staging}-migration-backups`]) await rm(left, { recursive: true, force: true });
  }
}

/** Removes what a restore that was killed has built so far: it can take as much room as all data. */
export async function removeLeftRestores(dataDir: string): Promise<void> {
  const parent = dirname(dataDir);
  const journalDraft = `${basename(restoreJournalPath(dataDir))}.`;
  for (const name of await readdir(parent))
    if (STAGING.test(name) || name.startsWith(journalDraft))
      await rm(join(parent, name), { recursive: true, force: true });
}

/** Builds in a folder of its own what the data directory is to become. */
async function build(staging: string, source: string, manifest: Manifest, dataDir: string) {
  const { databaseVersion } = manifest;
  const entries = manifest.entries.filter(({ path }) => !IN_WIKI_REPOSITORY.test(path) || WIKI_DATA.test(path));
  await mkdir(staging, { mode: 0o700 });
  // In the manifest a folder comes before its contents, but it may have been written by anybody.
  const byDepth = entries.toSorted((one, other) => one.path.split("/").length - other.path.split("/").length);
  const folders = [staging];
  for (const { kind, path } of byDepth) {
    if (kind !== "directory") continue;
    folders.push(join(staging, path));
    await mkdir(join(staging, path), { mode: 0o700 });
  }
  const files = entries.filter((entry) => entry.kind === "file");
  await mapConcurrent(files, AT_ONCE, ({ path, bytes, executable, sha256 }) =>
    copyRegular(join(source, path), join(staging, path), { expected: { bytes, executable, sha256 } }),
  );
  for (const { kind, path } of entries) {
    if (kind !== "directory" || !WIKI_REPOSITORY.test(path)) continue;
    await makeRepository(join(staging, path));
    for (const name of ["HEAD", "config"]) await syncFile(join(staging, path, name));
  }
  // Last, so that nothing is written through one.
  for (const entry of entries) if (entry.kind === "link") await symlink(entry.target, join(staging, entry.path));

  const database = join(staging, DATABASE);
  {
    using copied = new Connection(database, { readOnly: true });
    checkDatabase(copied, databaseVersion);
  }
  // Brings an older one up to date.
  (await Database.open(staging)).close();
  settleIn(database, dataDir);
  makePortable(database);
  await syncFile(database);
  await syncDirectories(folders);
}

/** Exchanges the folders under a journal, by which the next start finishes or undoes what was cut off. */
async function swap({ dataDir, previousPath, staging }: { dataDir: string; previousPath: string; staging: string }) {
  const parent = dirname(dataDir);
  const journal = restoreJournalPath(dataDir);
  if (await lstatIfPresent(journal))
    throw new Error("An earlier restore was not finished. Start Tarn Local once, then try again.");
  let isAside = false;
  let isInstalled = false;
  try {
    // Whole or not at all: no start goes on with a journal that it cannot read.
    await replaceFile(journal, JSON.stringify({ version: 1, previous: basename(previousPath) }));
    await rename(dataDir, previousPath);
    isAside = true;
    await syncDirectory(parent);
    await rename(staging, dataDir);
    isInstalled = true;
    await syncDirectory(parent);
    await rm(journal);
    await syncDirectory(parent);
  } catch (error) {
    if (isInstalled) await rename(dataDir, staging);
    if (isAside) {
      await rename(previousPath, dataDir);
      await syncDirectory(parent);
    }
    await rm(journal, { force: true });
    throw error;
  }
}
