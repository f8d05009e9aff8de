import { randomUUID } from "node:crypto";
import { mkdir, readdir, rename, rm } from "node:fs/promises";
import { join, resolve } from "node:path";
import type { MaintenanceResult } from "#ipc/maintenance.ts";
import { contains, durableWrite, syncDirectory } from "../base/paths.ts";
import { snapshotDatabase } from "./app-database.ts";
import { RootsCopy } from "./copy-roots.ts";
import { ordinaryDirectory } from "./files.ts";
import { inventory } from "./inventory.ts";
import type { Manifest } from "./manifest.ts";
import { BACKUP_EXCLUSIONS, DATABASE, MANIFEST, MAX_MANIFEST_BYTES, TOO_MUCH } from "./manifest.ts";

const PARTIAL = /^\.tarn-backup-.+\.partial$/;

type ExportOptions = {
  dataDir: string;
  /** The folder in which the backup gets one of its own. */
  destination: string;
  appVersion: string;
  /** The application goes on meanwhile. What its threads are doing is then cut off in the backup, and only there. */
  isInUse?: boolean;
};

/** Writes a backup of the data directory. It has its name only once it is whole. */
export async function exportBackup(options: ExportOptions): Promise<MaintenanceResult<"exportBackup">> {
  const { appVersion, isInUse = false } = options;
  const dataDir = resolve(options.dataDir);
  const destination = resolve(options.destination);
  await ordinaryDirectory(dataDir);
  await ordinaryDirectory(destination);
  if (contains(dataDir, destination))
    throw new Error("Choose a backup destination outside Tarn Local’s app data folder.");

  await removeCutOffBackups(destination);
  const id = `${new Date().toISOString().replace(/[:.]/g, "-")}-${randomUUID().slice(0, 8)}`;
  const staging = join(destination, `.tarn-backup-${id}.partial`);
  await mkdir(staging, { mode: 0o700 });
  try {
    // Before the files: whatever the database names then is there.
    const databaseVersion = await snapshotDatabase(dataDir, join(staging, DATABASE), isInUse);
    const { copied, executables, leftOut, links } = await new RootsCopy({ dataDir, isInUse, target: staging }).copy();
    const found = await inventory(staging, copied);
    const entries = [...found.filter(({ kind }) => kind !== "link"), ...links];
    // The disk of the backup may say that of every file.
    for (const entry of entries) if (entry.kind === "file") entry.executable = executables.has(entry.path);
    const manifest: Manifest = {
      format: "tarn-local-app-data",
      version: 1,
      databaseVersion,
      createdAt: new Date().toISOString(),
      appVersion,
      entries,
      excluded: BACKUP_EXCLUSIONS,
    };
    const text = Buffer.from(JSON.stringify(manifest, null, 2));
    // Nobody could restore it.
    if (text.length > MAX_MANIFEST_BYTES) throw new Error(TOO_MUCH);
    await durableWrite(join(staging, MANIFEST), text);
    await syncDirectory(staging);
    const path = join(destination, `Tarn-Local-${id}`);
    await rename(staging, path);
    await syncDirectory(destination);
    return { path, leftOut };
  } catch (error) {
    await rm(staging, { recursive: true, force: true });
    throw error;
  }
}

/** What was cut off can be as large as all data, and Finder hides it. */
export async function removeCutOffBackups(destination: string): Promise<void> {
  for (const name of await readdir(destination))
    if (PARTIAL.test(name)) await rm(join(destination, name), { recursive: true, force: true });
}
