import { randomUUID } from "node:crypto";
import { chmodSync, closeSync, fsyncSync, openSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { Connection } from "./connection.ts";

/** The folder beside the data directory for these copies. */
export function migrationBackups(dataDir: string): string {
  return join(dirname(dataDir), `${basename(dataDir)}-migration-backups`);
}

/**
 * Copies the database into the folder and checks the copy. The caller holds the write lock, so that the copy is exactly
 * what the migrations start from.
 */
export function backUpBeforeMigration(databasePath: string, folder: string, version: number): void {
  const copyPath = join(folder, `local-v${version}-${randomUUID()}.sqlite`);
  {
    using database = new Connection(databasePath, { readOnly: true });
    database.prepare("VACUUM INTO ?").run(copyPath);
  }
  chmodSync(copyPath, 0o600);
  {
    using copy = new Connection(copyPath, { readOnly: true });
    if (copy.prepare("PRAGMA integrity_check").get()?.["integrity_check"] !== "ok")
      throw new Error("Pre-migration backup integrity check failed. Existing data was retained.");
  }
  sync(copyPath);
  sync(folder);
}

function sync(path: string): void {
  const descriptor = openSync(path, "r");
  try {
    fsyncSync(descriptor);
  } finally {
    closeSync(descriptor);
  }
}
