/*
 * Reads and writes installation data for callers, running each operation as a callback inside the
 * shared admission. Setting keys are parsed within that callback, so a malformed key fails there
 * before the settings store is read or written.
 */
import type { StorageUsage } from "#ipc/storage.ts";
import type { Database } from "../storage/database.ts";
import { storageUsage } from "../storage/disk-usage.ts";
import type { Settings } from "../storage/settings.ts";
import { settingKey, settingValue } from "../storage/settings.ts";
import type { Admission } from "./admission.ts";

/** What the desktop shell reads and writes of the installation itself. */
export class InstallationFacade {
  readonly #admission: Admission;
  readonly #database: Database;
  readonly #settings: Settings;

  constructor(admission: Admission, database: Database, settings: Settings) {
    this.#admission = admission;
    this.#database = database;
    this.#settings = settings;
  }

  getInstallation(): Promise<{ installationId: string }> {
    return this.#admission.admit(() => ({ installationId: this.#database.installationId }));
  }

  getSetting(key: string): Promise<{ found: boolean; value: unknown }> {
    return this.#admission.admit(() => {
      const value = this.#settings.get(settingKey.parse(key));
      // Only undefined counts as unset, so a stored null, false or 0 still comes back with `found:
      // true`.
      return value === undefined ? { found: false, value: null } : { found: true, value };
    });
  }

  setSetting(key: string, value: unknown): Promise<null> {
    return this.#admission.admit(() => {
      // Both arguments are parsed before `set` is called, so a refused key or value leaves the
      // stored setting as it was.
      this.#settings.set(settingKey.parse(key), settingValue.parse(value));
      return null;
    });
  }

  storageUsage(): Promise<StorageUsage> {
    return this.#admission.admit(() => storageUsage(this.#database));
  }
}
