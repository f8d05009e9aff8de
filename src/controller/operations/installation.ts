/*
 * Answers for the installation's id, its settings and its use of storage; without an execution,
 * the usage is worked out with no figure for Docker's room.
 */
import { z } from "zod";
import { storageUsage } from "../storage/disk-usage.ts";
import { settingKey, settingValue } from "../storage/settings.ts";
import type { OperationEntries } from "./entry.ts";
import { entry, noInput, storeEntry } from "./entry.ts";

export const installationOperations = {
  getInstallation: storeEntry(noInput, ({ database }) => ({ installationId: database.installationId })),
  getSetting: storeEntry(z.strictObject({ key: settingKey }), ({ settings }, { key }) => {
    const value = settings.get(key);
    // Only undefined means that the key has no value, so a falsy value that was stored still comes
    // back as found. For a missing key the value is null.
    return value === undefined ? { found: false, value: null } : { found: true, value };
  }),
  setSetting: storeEntry(z.strictObject({ key: settingKey, value: settingValue }), ({ settings }, { key, value }) => {
    settings.set(key, value);
    return null;
  }),
  storageUsage: entry(noInput, (controller, _input, execution) =>
    controller.look(() => storageUsage(controller.database, execution?.runtime.dockerRoom())),
  ),
} satisfies OperationEntries;
