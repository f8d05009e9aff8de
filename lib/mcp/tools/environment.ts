/*
 * Declares the tools that show and change a thread's environment, and those that hand its settings
 * or a secret on to the project. The usual path is to read the configuration, save a complete new
 * one for the thread, see it work and then promote it. Reading is marked as changing "nothing",
 * the others as changing "outside".
 */
import { z } from "zod";
import type { ThreadTool } from "./tool.ts";

const repo = z.string().trim().min(1);
/**
 * Must be present, but `false` also passes this schema. It states the agent's intent and does not
 * stand for the person's consent.
 */
const confirmed = z.boolean().describe("True when you mean it. The person is asked all the same.");

/**
 * The YAML is checked here for length alone, so a text that passes may still be no valid
 * configuration.
 */
export const environmentConfigSaveBody = z.object({ repo, yaml: z.string().max(200_000) });
export const environmentConfigPromoteBody = z.object({ repo, confirmed });
export const environmentConfigDiscardBody = z.object({ repo });
/**
 * `app` may be absent or null. The pattern covers the whole name: "web-1" passes, while "web app"
 * and an empty string fail.
 */
export const sandboxSecretPromoteBody = z.object({
  repo,
  app: z
    .string()
    .regex(/^[\w-]{1,100}$/)
    .nullish()
    .describe("Leave it out for a value that all apps share."),
  name: z.string().trim().min(1).max(128),
  confirmed,
});

export const environmentTools = {
  environment_config_get: {
    description:
      "Shows what this thread's environment consists of: for each repository its `tarn.apps.yml`, problems in it, its apps, services, tools and secrets, and the reference of the format. Read it before you change anything.",
    input: z.object({
      repo: repo.optional().describe("The repository's folder in the project, or \".\" for the project's own."),
    }),
    route: "GET /api/thread-mcp/environment-config",
    changes: "nothing",
  },
  environment_config_save: {
    description:
      "Saves a complete `tarn.apps.yml` for this thread alone. The answer says how to apply it. No file is written into the workspace. The window asks the person for each new 1Password item.",
    input: environmentConfigSaveBody,
    route: "POST /api/thread-mcp/environment-config-save",
    changes: "outside",
  },
  environment_config_promote: {
    description:
      "Makes this thread's environment the default of the whole project, once it has been seen to work. The window shows the person what changes and asks whether they agree, so you need not ask before.",
    input: environmentConfigPromoteBody,
    route: "POST /api/thread-mcp/environment-config-promote",
    changes: "outside",
  },
  environment_config_discard: {
    description: "Takes this thread's own environment back, so that it has the project's again.",
    input: environmentConfigDiscardBody,
    route: "POST /api/thread-mcp/environment-config-discard",
    changes: "outside",
  },
  sandbox_secret_promote: {
    description:
      "Gives a secret that was saved for this thread to every new thread of the project. You never see its value. The window asks the person whether they agree, so you need not ask before.",
    input: sandboxSecretPromoteBody,
    route: "POST /api/thread-mcp/sandbox-secret-promote",
    changes: "outside",
  },
} satisfies Record<string, ThreadTool>;
