import { z } from "zod";
import { uuidSchema } from "#shared/ids.ts";
import {
  ENVIRONMENT_WARNING_MAX,
  ENVIRONMENT_WARNINGS_MAX,
  ENVIRONMENT_LIMITS as LIMITS,
} from "#shared/sandbox/environment-limits.ts";
import { APP_NAME, isRepoSetupUnit, REPO_DIR } from "#shared/sandbox/unit-names.ts";
import { operation } from "./envelope.ts";

export const appNameSchema = z.string().regex(APP_NAME);
/** An app, or the unit that runs a repository's setup. */
const unitName = z.string().refine((name) => APP_NAME.test(name) || isRepoSetupUnit(name));

const exitCode = z.int().min(0).max(255).nullable();
const port = z.int().min(1).max(65_535).nullable();
const localHost = z.string().regex(/^localhost:\d{1,5}$/);
/** ISO-8601. */
const instant = z.string().max(40);
const note = z.string().max(LIMITS.note).nullable();
const message = z.string().max(LIMITS.message);
const appsFilePath = z.string().max(LIMITS.appsFilePath);
/** The repository's folder, "." for the workspace's root. */
const repository = z.string().max(LIMITS.repository);
const serviceName = z.string().max(LIMITS.serviceName);
/** The last lines of the log, there only when the request asked for them. */
const log = z.array(z.string().max(LIMITS.logLine)).max(LIMITS.logLines).optional();
const phase = z.enum(["setup", "startup", "done"]).nullable();

const LABEL = "[a-z0-9](?:[a-z0-9-]{0,61}[a-z0-9])?";
const PUBLISHED_PORT = "http://127\\.0\\.0\\.1:\\d{4,5}";
const PREVIEW_ROUTE = `https://(?:${LABEL}(?:--|\\.))?env-[0-9a-f]{8}\\.${LABEL}\\.localhost:\\d{4,5}(?:/[^\\s?#]*)?`;

/** Where this machine reaches an app: its published port, or its route of the preview proxy. */
export const hostUrlSchema = z
  .string()
  .max(LIMITS.hostUrl)
  .regex(new RegExp(`^(?:${PUBLISHED_PORT}|${PREVIEW_ROUTE})$`));

/**
 * "up" passes its checks; "unhealthy" fails them after it was up, or for too long; "error" and "exited" have ended, the
 * first with a code other than 0.
 */
export const environmentAppStatusSchema = z.enum(["stopped", "starting", "up", "unhealthy", "error", "exited"]);
export type EnvironmentAppStatus = z.infer<typeof environmentAppStatusSchema>;

/** An app that the apps file declares. */
export const environmentAppSchema = z.strictObject({
  name: appNameSchema,
  status: environmentAppStatusSchema,
  exitCode,
  dir: z.string().max(LIMITS.appDir).nullable(),
  /** Inside the container. */
  port,
  hmrPort: port,
  hostUrl: hostUrlSchema.nullable(),
  containerUrl: z
    .string()
    .regex(/^http:\/\/localhost:\d{1,5}$/)
    .nullable(),
  /** What the preview proxy dials. */
  proxyHost: localHost.nullable(),
  startedAt: instant.nullable(),
  /** When this launch first passed its checks. */
  readyAt: instant.nullable(),
  note,
  /** Present when the container knows the app. */
  phase: phase.optional(),
  log,
});
export type EnvironmentApp = z.infer<typeof environmentAppSchema>;

/** A service that the apps file declares. */
export const environmentServiceSchema = z.strictObject({
  name: serviceName,
  image: z.string().max(LIMITS.image),
  kind: z.literal("container").nullable(),
  /** For a service that is "not-run", the note says why. */
  status: z.enum([...environmentAppStatusSchema.options, "not-run"]),
  exitCode,
  port,
  /** Where the apps reach it. */
  host: localHost.nullable(),
  startedAt: instant.nullable(),
  note,
  log,
});
export type EnvironmentService = z.infer<typeof environmentServiceSchema>;

/** "workspace": code and tools only; "starting": services and apps are on their way; "full": they start with it. */
export const runtimeStateSchema = z.enum(["workspace", "starting", "full"]);
export type RuntimeState = z.infer<typeof runtimeStateSchema>;

/** The project's latest image build. */
export const tierBuildSchema = z.strictObject({
  tier: z.enum(["L1", "L2"]),
  state: z.enum(["building", "ready", "failed"]),
  label: z.string().max(LIMITS.buildLabel),
  step: z.string().max(LIMITS.buildStep).optional(),
  startedAt: instant,
  updatedAt: instant,
});
export type TierBuild = z.infer<typeof tierBuildSchema>;

/** The thread's repositories whose apps file differs from the project's, or to which the project has none. */
export const envConfigDivergenceSchema = z
  .array(z.strictObject({ repo: repository, status: z.enum(["project_unset", "diverged", "kept"]) }))
  .max(LIMITS.divergences);
export type EnvConfigDivergence = z.infer<typeof envConfigDivergenceSchema>;

const containerState = z.enum(["running", "stopped", "none"]);
const envConfigDivergence = envConfigDivergenceSchema.optional();

const readyEnvironmentSchema = z.strictObject({
  state: z.literal("ready"),
  envConfigDivergence,
  path: appsFilePath,
  /** What each repository's apps file declares. */
  repositories: z
    .array(
      z.strictObject({
        dir: repository,
        apps: z.array(appNameSchema).max(LIMITS.apps),
        services: z.array(serviceName).max(LIMITS.services),
      }),
    )
    .max(LIMITS.repositories)
    .optional(),
  workspaceContainer: containerState,
  /** The apps file declares other ports than the container publishes; they apply when the sandbox is next idle. */
  portsPending: z.boolean(),
  previewNotice: z.string().max(LIMITS.note).optional(),
  apps: z.array(environmentAppSchema).max(LIMITS.apps),
  /** Declared apps without a startup command. */
  idle: z.array(appNameSchema).max(LIMITS.apps),
  services: z.array(environmentServiceSchema).max(LIMITS.services),
  /** What the apps file asks for and this build does not do. */
  unsupported: z.array(z.enum(["secrets", "1password", "services"])).max(3),
  warnings: z.array(z.string().max(ENVIRONMENT_WARNING_MAX)).max(ENVIRONMENT_WARNINGS_MAX).optional(),
  /** The setups whose logs can be read. */
  setupLogs: z
    .array(z.strictObject({ name: z.string().max(LIMITS.setupLogName), repo: repository }))
    .max(LIMITS.setupLogs)
    .optional(),
  /** The setups that this container ran for no app that starts. */
  setupUnits: z
    .array(z.strictObject({ name: unitName, phase, running: z.boolean(), exitCode, log }))
    .max(LIMITS.setupUnits)
    .optional(),
  /** The secrets that the apps file declares, and others that were saved; whether each has a value, never the value. */
  secrets: z
    .array(
      z.strictObject({
        /** Present in a workspace of several repositories. */
        repo: z.string().regex(REPO_DIR).optional(),
        /** Null for a secret that the repository's apps share. */
        app: appNameSchema.nullable(),
        name: z.string().max(LIMITS.secretName),
        hint: z.string().max(LIMITS.secretHint).nullable(),
        projectValue: z.boolean(),
        sandboxValue: z.boolean(),
        /** Saved, but not declared, and no app gets it. */
        unused: z.literal(true).optional(),
      }),
    )
    .max(LIMITS.secrets)
    .optional(),
  runtime: runtimeStateSchema.optional(),
  /** Whatever starts the sandbox wakes it. */
  asleep: z.strictObject({ at: instant, reason: z.enum(["idle", "archived"]) }).optional(),
  build: tierBuildSchema.optional(),
});

/** The apps and services of a thread's sandbox, or why there are none to show. */
export const environmentStatusSchema = z.discriminatedUnion("state", [
  /** The workspace has no apps file; the message tells of one that does not count. */
  z.strictObject({ state: z.literal("none"), envConfigDivergence, message: message.optional() }),
  z.strictObject({ state: z.literal("not-prepared"), envConfigDivergence, message }),
  z.strictObject({
    state: z.literal("invalid"),
    envConfigDivergence,
    path: appsFilePath.nullable(),
    message: z.string().max(LIMITS.invalidMessage),
  }),
  /** Docker, the apps or the services did not answer, or the last start failed. */
  z.strictObject({ state: z.literal("unavailable"), envConfigDivergence, path: appsFilePath, message }),
  readyEnvironmentSchema,
]);
export type EnvironmentStatus = z.infer<typeof environmentStatusSchema>;

/** What is known of an environment without asking Docker. */
export const environmentSummarySchema = z.strictObject({
  workspaceContainer: containerState,
  runtime: runtimeStateSchema,
  asleep: z.boolean(),
  apps: z.array(z.strictObject({ name: appNameSchema, status: environmentAppStatusSchema })).max(LIMITS.apps),
  build: tierBuildSchema.optional(),
});
export type EnvironmentSummary = z.infer<typeof environmentSummarySchema>;

const thread = z.strictObject({ threadId: uuidSchema });
/** Every declared app, or the one that is named. */
const apps = thread.extend({ app: appNameSchema.optional() });
const lineCount = z.int().min(1).max(LIMITS.logLines).optional();

/** Names a declared log, never a container or a path: what can be read stays inside the thread's sandbox. */
export const environmentLogRequestSchema = thread.extend({
  kind: z.enum(["app", "service", "setup"]),
  name: unitName,
  lines: lineCount,
});
export type EnvironmentLogRequest = z.infer<typeof environmentLogRequestSchema>;

export const environment = {
  "environment.logs": operation(
    environmentLogRequestSchema,
    z.strictObject({ content: z.string().max(LIMITS.logContent) }),
  ),
  "environment.status": operation(thread.extend({ logLines: lineCount }), environmentStatusSchema),
  "environment.start": operation(apps, environmentStatusSchema),
  "environment.stop": operation(apps, environmentStatusSchema),
  "environment.restart": operation(apps, environmentStatusSchema),
  "environment.activate": operation(
    thread.extend({
      /** Also what was stopped, or had failed. */
      everything: z.boolean().optional(),
      /** The same for services alone: apps that were stopped stay so. */
      services: z.boolean().optional(),
      /** Has the thread take over its project's apps files first. */
      projectConfig: z.boolean().optional(),
    }),
    z.strictObject({ state: z.enum(["ready", "starting", "none"]) }),
  ),
  "environment.summary": operation(thread, environmentSummarySchema),
};
