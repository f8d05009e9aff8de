import { z } from "zod";
import { settingKey, settingValue } from "../storage/settings.ts";
import type { OperationEntries } from "./entry.ts";
import { entry, noInput } from "./entry.ts";

export const installationOperations = {
  getInstallation: entry(noInput, (controller) => controller.getInstallation()),
  getSetting: entry(z.strictObject({ key: settingKey }), (controller, { key }) => controller.getSetting(key)),
  setSetting: entry(z.strictObject({ key: settingKey, value: settingValue }), (controller, { key, value }) =>
    controller.setSetting(key, value),
  ),
  storageUsage: entry(noInput, (controller) => controller.storageUsage()),
} satisfies OperationEntries;
