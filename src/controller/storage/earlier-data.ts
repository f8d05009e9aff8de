import { readdir, stat } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import type { EarlierData } from "#ipc/storage.ts";
import { Connection } from "./connection.ts";
import { runtimeInstallationId } from "./database.ts";
import { migrationBackups } from "./migration-backup.ts";
import { REPLACED_DATA } from "./restore-journal.ts";

type Earlier = Pick<EarlierData, "path" | "kind" | "changedAt"> & {
  /** What its containers are labelled with; null when there are none, or when other data here has the same ones. */
  installationId: string | null;
};

/** What updates and restores kept beside the data directory, the newest first. */
export async function earlierData(dataDir: string): Promise<Earlier[]> {
  const parent = dirname(dataDir);
  const copies = basename(migrationBackups(dataDir));
  const found: Earlier[] = [];
  for (const entry of await readdir(parent, { withFileTypes: true })) {
    const path = join(parent, entry.name);
    if (!entry.isDirectory()) continue;
    if (REPLACED_DATA.test(entry.name)) {
      // The folder itself changes when somebody looks into its database.
      const { mtime } = await stat(databaseIn(path)).catch(() => stat(path));
      found.push({ path, kind: "restore", changedAt: mtime.toISOString(), installationId: installationOf(path) });
    } else if (entry.name === copies && (await readdir(path)).length > 0) {
      const { mtime } = await stat(path);
      found.push({ path, kind: "update", changedAt: mtime.toISOString(), installationId: null });
    }
  }
  // Whoever copied earlier data back into its place works on with its containers.
  const all = [readInstallation(dataDir), ...found.map(({ installationId }) => installationId)];
  const isItsOwn = (id: string | null) => all.filter((other) => other === id).length === 1;
  return found
    .map((earlier) => ({
      ...earlier,
      installationId: isItsOwn(earlier.installationId) ? earlier.installationId : null,
    }))
    .sort((one, other) => other.changedAt.localeCompare(one.changedAt));
}

function databaseIn(folder: string): string {
  return join(folder, "local.sqlite");
}

function readInstallation(folder: string): string {
  using database = new Connection(databaseIn(folder), { readOnly: true });
  return runtimeInstallationId(database);
}

/** Null for data of which a part is gone already: its containers went first. */
function installationOf(folder: string): string | null {
  try {
    return readInstallation(folder);
  } catch {
    return null;
  }
}
