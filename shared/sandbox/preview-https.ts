import { z } from "zod";

const LABEL = "[a-z0-9](?:[a-z0-9-]{0,61}[a-z0-9])?";

/** The name under which a browser finds an app of a sandbox. All of them end in `.localhost`, which is this machine. */
export const previewHostname = z
  .string()
  .regex(new RegExp(`^(?:${LABEL}(?:--|\\.))?${LABEL}(?:\\.${LABEL})+\\.localhost$`));

/** What the controller says of the previews that it serves. */
export const previewHttpsStateSchema = z.strictObject({
  /** The controller that wrote it. What another one left behind no longer holds. */
  pid: z.int().positive(),
  hosts: z.array(previewHostname),
  /** Where the apps behind them answer without a name, each for what begins with its path. */
  apps: z.array(z.strictObject({ host: previewHostname, path: z.string(), address: z.string() })),
  port: z.int().min(1_024).max(65_535),
  /** For the person: previews moved to another port. */
  notice: z.string().nullable(),
});
export type PreviewHttpsState = z.infer<typeof previewHttpsStateSchema>;

/** Files of the controller's data folder, from which main learns which certificates it may trust. */
export const PREVIEW_HTTPS_STATE = "preview/active.json";
export const PREVIEW_ROOT_CERT = "preview/ca/root.crt";
/** The root of an authority that is no longer used, and that the person's keychain may still trust. */
export const RETIRED_PREVIEW_ROOT_CERT = "preview/ca/retired-root.crt";
