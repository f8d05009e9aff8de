import { z } from "zod";
import { githubCapabilitiesSchema } from "#shared/github-app/capability-registry.ts";
import { noRequest, operation } from "./envelope.ts";

/** The settings key of the person's choices among the capabilities. */
export const GITHUB_CAPABILITIES_SETTING = "github.capabilities";

/** What Tarn does by itself about the pull requests that it opened. */
export const githubFollowUpCapabilitiesSchema = githubCapabilitiesSchema
  .pick({ autoFixFailingCi: true, addressReviewComments: true })
  .strict();
export type GithubFollowUpCapabilities = z.infer<typeof githubFollowUpCapabilitiesSchema>;

export const githubCliStatusSchema = z.strictObject({
  state: z.enum(["ready", "missing", "signed-out", "unreachable"]),
  login: z.string().max(200).nullable(),
  message: z.string().max(2_000).nullable(),
});
export type GithubCliStatus = z.infer<typeof githubCliStatusSchema>;

export const githubSettingsSchema = z.strictObject({
  cli: githubCliStatusSchema,
  capabilities: githubFollowUpCapabilitiesSchema,
  /** The capabilities that can be switched, in the order to show them. */
  registry: z
    .array(
      z.strictObject({
        id: githubFollowUpCapabilitiesSchema.keyof(),
        label: z.string().max(200),
        description: z.string().max(2_000),
      }),
    )
    .max(4),
});
export type GithubSettings = z.infer<typeof githubSettingsSchema>;

export const github = {
  "github.settings.get": operation(noRequest, githubSettingsSchema),
  "github.settings.patch": operation(githubFollowUpCapabilitiesSchema.partial(), githubSettingsSchema),
};
