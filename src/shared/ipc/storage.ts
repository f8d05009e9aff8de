import { z } from "zod";
import { uuidSchema } from "#shared/ids.ts";
import { noRequest, operation } from "./envelope.ts";

const bytes = z.number().min(0);

/** The disk space of one thread's workspace copy. */
export const storageWorkspaceSchema = z.strictObject({
  id: uuidSchema,
  threadId: uuidSchema,
  title: z.string(),
  projectName: z.string(),
  bytes,
  /** The space of the recovery copies that are kept beside it. */
  recoveryBytes: bytes,
  /** What its containers wrote and its services stored, as far as Docker tells. */
  dockerBytes: bytes,
  /** Why it cannot be reclaimed now; null when it can. */
  blocked: z.string().nullable(),
  /** Why it could not be measured; null when it was. */
  error: z.string().nullable(),
});
export type StorageWorkspace = z.infer<typeof storageWorkspaceSchema>;

/** What an update or a restore kept beside the data directory, for the person to go back to. */
export const earlierDataSchema = z.strictObject({
  path: z.string(),
  /** Copies of the database from before updates, or all data from before a restore. */
  kind: z.enum(["update", "restore"]),
  /** The last change of what lies there. */
  changedAt: z.string(),
  bytes,
  /** What it still has in Docker, as far as Docker tells. */
  dockerBytes: bytes,
});
export type EarlierData = z.infer<typeof earlierDataSchema>;

export const storageUsageSchema = z.strictObject({
  /** The whole data directory. */
  bytes,
  /** Images, containers and data in Docker, which lie elsewhere; null when Docker does not tell. */
  dockerBytes: bytes.nullable(),
  measuredAt: z.string(),
  workspaces: z.array(storageWorkspaceSchema),
  earlier: z.array(earlierDataSchema),
  warnings: z.array(z.string()),
});
export type StorageUsage = z.infer<typeof storageUsageSchema>;

export const storage = {
  "app.storage.usage": operation(noRequest, storageUsageSchema),
  "app.storage.reclaim": operation(
    z.strictObject({ workspaceId: uuidSchema }),
    z.strictObject({ cancelled: z.boolean() }),
  ),
  "app.storage.removeEarlier": operation(z.strictObject({ path: z.string() }), z.null()),
};
