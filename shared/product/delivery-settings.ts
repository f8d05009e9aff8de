import { z } from "zod";
import { uuidSchema } from "../ids.ts";

/** Whether a thread's finished turns are committed, and whether a pull request is opened by itself. */
export const localThreadSettingsSchema = z.strictObject({
  autoCommit: z.boolean(),
  prAutoCreate: z.boolean(),
});
export type LocalThreadSettings = z.infer<typeof localThreadSettingsSchema>;

export const DEFAULT_LOCAL_THREAD_SETTINGS: Readonly<LocalThreadSettings> = { autoCommit: true, prAutoCreate: false };

/** A thread, or the project of a thread that does not exist yet. */
export const localThreadSettingsTarget = z.union([
  z.strictObject({ threadId: uuidSchema }),
  z.strictObject({ projectId: uuidSchema }),
]);
export type LocalThreadSettingsTarget = z.infer<typeof localThreadSettingsTarget>;

export const localThreadSettingsView = z.strictObject({
  settings: localThreadSettingsSchema,
  /** The sentence that says why commits cannot be made here, or null when they can. */
  commitUnavailable: z.string().nullable(),
  /** The sentence that says why pull requests cannot be opened here, or null when they can. */
  prUnavailable: z.string().nullable(),
});
export type LocalThreadSettingsView = z.infer<typeof localThreadSettingsView>;
