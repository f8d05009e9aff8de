import { z } from "zod";
import { uuidSchema } from "#shared/ids.ts";
import { operation } from "./envelope.ts";
import { sealedTextSchema } from "./sealed-text.ts";

const vaultId = z.string().max(200);
const project = z.strictObject({ projectId: uuidSchema });

export const onePasswordSettingsSchema = project.extend({
  /** A service account token is stored. */
  onePasswordConfigured: z.boolean(),
  onePasswordVaultId: vaultId.nullable(),
});
export type OnePasswordSettings = z.infer<typeof onePasswordSettingsSchema>;

export const onePasswordVaultSchema = z.strictObject({ id: vaultId, title: z.string().max(500) });
export type OnePasswordVault = z.infer<typeof onePasswordVaultSchema>;

/** Absent keeps what is stored, null clears it. */
const change = project.extend({ vaultId: vaultId.nullable().optional() });
/** What the controller gets of a change: main has sealed the token. */
export const updateOnePasswordInput = change.extend({ ciphertext: sealedTextSchema.nullable().optional() });

export const onePassword = {
  "projects.onePassword.get": operation(project, onePasswordSettingsSchema),
  "projects.onePassword.update": operation(
    change.extend({ serviceAccountToken: z.string().max(8_000).nullable().optional() }),
    onePasswordSettingsSchema,
  ),
  /** The vaults that the stored token can read, which also tells whether it is valid. */
  "projects.onePassword.vaults": operation(project, z.array(onePasswordVaultSchema).max(500)),
};
