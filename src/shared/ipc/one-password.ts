import { z } from "zod";
import { uuidSchema } from "#shared/ids.ts";
import { operation } from "./envelope.ts";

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

export const onePassword = {
  "projects.onePassword.get": operation(project, onePasswordSettingsSchema),
  /** Absent keeps what is stored, null clears it. Main seals the token before the controller gets it. */
  "projects.onePassword.update": operation(
    project.extend({
      serviceAccountToken: z.string().max(8_000).nullable().optional(),
      vaultId: vaultId.nullable().optional(),
    }),
    onePasswordSettingsSchema,
  ),
  /** The vaults that the stored token can read, which also tells whether it is valid. */
  "projects.onePassword.vaults": operation(project, z.array(onePasswordVaultSchema).max(500)),
};
