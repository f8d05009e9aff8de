import { z } from "zod";
import { uuidSchema } from "#shared/ids.ts";

/** Work on the app data that a process of its own does, since the controller must not have it open meanwhile. */
export const maintenanceTask = z.discriminatedUnion("task", [
  z.strictObject({
    task: z.literal("exportBackup"),
    dataDir: z.string(),
    destination: z.string(),
    appVersion: z.string().max(100),
    /** The controller is at work on the data, and so may agents be. */
    isInUse: z.boolean(),
  }),
  /** What was copied there of backups that did not come to their end. */
  z.strictObject({ task: z.literal("removeCutOffBackups"), destination: z.string() }),
  z.strictObject({ task: z.literal("validateBackup"), source: z.string() }),
  z.strictObject({ task: z.literal("restoreBackup"), dataDir: z.string(), source: z.string() }),
  z.strictObject({ task: z.literal("reclaimWorkspace"), dataDir: z.string(), workspaceId: uuidSchema }),
  z.strictObject({ task: z.literal("removeEarlier"), dataDir: z.string(), path: z.string() }),
]);
export type MaintenanceTask = z.infer<typeof maintenanceTask>;

/** What each task gives. */
export const maintenanceResults = {
  exportBackup: z.strictObject({
    path: z.string(),
    /** How many files and links of threads no restore would take. */
    leftOut: z.int().min(0),
  }),
  removeCutOffBackups: z.null(),
  validateBackup: z.null(),
  restoreBackup: z.strictObject({ previousPath: z.string() }),
  reclaimWorkspace: z.strictObject({
    /** Else it goes from there at a later start. */
    isGoneFromDocker: z.boolean(),
  }),
  removeEarlier: z.null(),
};
export type MaintenanceResult<Name extends MaintenanceTask["task"]> = z.infer<(typeof maintenanceResults)[Name]>;

/** The one answer of the process. */
export const maintenanceReply = z.discriminatedUnion("ok", [
  z.strictObject({ ok: z.literal(true), value: z.unknown() }),
  z.strictObject({ ok: z.literal(false), error: z.string() }),
]);
export type MaintenanceReply = z.infer<typeof maintenanceReply>;
