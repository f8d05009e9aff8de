/*
 * Builds one sandbox engine out of the controller's stores and the Docker parts. Services, presets
 * and previews are made first; services and presets then go to the project images, and at last
 * everything goes to the engine. Much of what the engine gets is callbacks that ask the stores at
 * each call, so it sees the present state of threads, runs and projects rather than a copy from
 * the start. The helpers below answer single questions with SQL or turn stored secrets into the
 * form that the engine and presets take.
 */
import { basename } from "node:path";
import type { Log } from "#lib/log.ts";
import { AppRunner } from "#sandbox/adapters/docker/apps/app-runner.ts";
import { SleepingUnits } from "#sandbox/adapters/docker/apps/sleeping-units.ts";
import { sandboxProfileWriter } from "#sandbox/adapters/docker/profile/profile-writer.ts";
import type { DockerRunner } from "#sandbox/adapters/docker/runner.ts";
import { appRunnersWriter } from "#sandbox/adapters/docker/runner-files/runners-writer.ts";
import { SandboxServices } from "#sandbox/adapters/docker/services/sandbox-services.ts";
import { ServiceContainers } from "#sandbox/adapters/docker/services/service-containers.ts";
import { SupabaseSync } from "#sandbox/adapters/docker/services/supabase-sync.ts";
import type { WorkspaceContainers } from "#sandbox/adapters/docker/workspace/workspace-containers.ts";
import type { PresetInput } from "#sandbox/definition/plan/declared-repo.ts";
import { l2ClearSetup } from "#sandbox/images/bake/fork-steps.ts";
import { SandboxToolchain } from "#sandbox/images/tools/sandbox-toolchain.ts";
import type { BridgeAsset } from "#sandbox/previews/bridge-tag.ts";
import type { EngineDependencies } from "#sandbox/sandboxes/dependencies.ts";
import { SandboxEngine } from "#sandbox/sandboxes/engine.ts";
import { pause } from "#sandbox/timing.ts";
import { lstatIfPresent, safeEntryPath } from "../../base/paths.ts";
import type { Controller } from "../../facade/controller.ts";
import { machinePreviews } from "../../runtime/previews/machine-previews.ts";
import { OnePasswordRefused } from "../../secrets/one-password.ts";
import { IS_ASIDE } from "../../storage/runs/run-kinds.ts";
import { SandboxRuntimeStore } from "../../storage/sandbox-runtime.ts";
import { isPastTurn } from "../../storage/threads/past-turns.ts";
import type { ProjectImages } from "./project-images.ts";
import { secretDirs } from "./secret-files.ts";

/**
 * Goes out as the notice of the Supabase preset, and only with an answer that marks the secret as
 * new.
 */
const NEW_SUPABASE_SECRET =
  "The keychain was reset, so Supabase has new passwords. Databases that threads made before keep their old ones, and their apps cannot sign in to them.";

export type ThreadSandboxesOptions = {
  /**
   * The wiring can reach only the parts picked here, so a callback that needs another one has to
   * add its name first.
   */
  controller: Pick<
    Controller,
    | "database"
    | "environmentConfigs"
    | "installationSecrets"
    | "notifications"
    | "onePassword"
    | "prepareWorkspace"
    | "projects"
    | "sandboxSecrets"
    | "settings"
    | "threads"
    | "workspaceEnvironmentConfig"
    | "workspaces"
  >;
  docker: DockerRunner;
  containers: WorkspaceContainers;
  images: ProjectImages;
  /** The person's own environment. */
  env: NodeJS.ProcessEnv;
  /** Caddy's program, which serves previews. */
  caddyBinary?: string | null | undefined;
  /** What the window needs in previewed pages. */
  previewBridge?: BridgeAsset | null | undefined;
  /**
   * Answers at once, unlike terminalsAtWork: the result is joined by || with a query, and a
   * promise there would count as true for every thread.
   */
  terminalsOpen(threadId: string): boolean;
  terminalsAtWork(threadId: string): Promise<boolean>;
  /** Whoever shows the thread should look again. */
  changed(threadId: string): void;
  /** False starts services and apps with every run. */
  environmentOnDemand?: boolean | undefined;
  /**
   * When undefined, the key is left out of the engine's options altogether. Zero is still passed
   * on, because the test is against undefined.
   */
  idleSleepMs?: number | undefined;
  log: Log;
};

/** The sandboxes of this installation's threads, with all that their engine needs of the controller. */
export function threadSandboxes(options: ThreadSandboxesOptions): SandboxEngine {
  const {
    caddyBinary,
    changed,
    containers,
    controller,
    docker,
    env,
    idleSleepMs,
    images,
    log,
    terminalsAtWork,
    terminalsOpen,
  } = options;
  const { database, notifications, projects, threads, workspaces } = controller;
  const { dataDir, runtimeInstallationId: installationId } = database;
  // Passes on text alone. Parts that are given log itself can hand over an error as well.
  const line = (text: string) => log(text);
  // One instance serves the image builds, the Supabase sync and the engine, so all of them work on
  // the same service containers.
  const services = new SandboxServices({
    containers: new ServiceContainers({
      docker,
      installationId,
      volumes: containers.serviceData,
      // Reads images.tiers when it is called, not now: the images get these services only further
      // down, in bakeWith.
      seed: (target, data) => images.tiers.goldenFor(target, data),
      // What setup put into the data has to be put there again.
      unseeded: l2ClearSetup(docker),
      log: line,
    }),
    now: Date.now,
    sleep: pause,
    log: line,
  });
  const presets = {
    // Asks for the secret at every call, so a refusal is not remembered here.
    secret: (projectId: string) => supabaseSecret(controller, projectId),
    sync: new SupabaseSync({ docker, containers: services.containers, sleep: pause, log: line }),
  };
  const previews = machinePreviews({
    caddyBinary,
    bridge: options.previewBridge ?? null,
    dataDir,
    docker,
    env,
    log,
    projects,
    settings: controller.settings,
  });
  // Services need the images for their seed data, and the images need the services to bake.
  // Handing the services over after both exist breaks this circle.
  images.bakeWith({ services, presets });
  const tiers = images.forEngine();
  return new SandboxEngine({
    sandboxes: {
      workspace: (threadId) => workspaces.forThread(threadId),
      prepareWorkspace: (threadId) => controller.prepareWorkspace(threadId),
      // Null both for an unknown workspace and for one without a thread.
      sandboxOfWorkspace: (workspaceId) => threadOfWorkspace(controller, workspaceId),
      projectOf: (threadId) => threads.get(threadId).projectId,
      readConfig: async (workspaceId) => (await controller.workspaceEnvironmentConfig(workspaceId)).read,
      keepConfig: (workspaceId, files) => controller.environmentConfigs.keep(workspaceId, files),
      // Whatever is found counts, a folder as much as a file. An error from either helper rejects
      // instead of giving false.
      exists: async ({ hostPath }, path) => (await lstatIfPresent(await safeEntryPath(hostPath, path))) !== null,
    },
    containers: {
      workspace: containers,
      apps: new AppRunner({ docker, log: line }),
      sleeping: new SleepingUnits(docker),
      services,
      toolchain: new SandboxToolchain({ docker, log: line }),
      profile: sandboxProfileWriter(docker),
      shellEnv: appRunnersWriter(docker),
    },
    activity: {
      // Includes runs that hold a suspend checkpoint, which working leaves out: a thread whose one
      // run is 'running' with a checkpoint stored is busy, but not working.
      busy: (threadId) => isAtWork(controller, threadId),
      working: (threadId) => isAtWork(controller, threadId, "AND suspend_checkpoint_json IS NULL"),
      // Who answers beside the thread's work is at home in the container too: no run may restart or replace it meanwhile.
      terminalsOpen: (threadId) => terminalsOpen(threadId) || isAtWork(controller, threadId, `AND ${IS_ASIDE}`),
      terminalsAtWork,
      viewing: (threadId) => notifications.isViewing(`thread:${threadId}`),
      archived: (threadId) => threads.get(threadId).archivedAt !== null,
      // One of the two is enough: a removed project abandons all its threads, and past turns are
      // abandoned even while their project stays.
      abandoned: (threadId) =>
        projects.get(threads.get(threadId).projectId).removedAt !== null || isPastTurn(database, threadId),
      changed,
    },
    ...(options.environmentOnDemand !== false && { runtime: new SandboxRuntimeStore(database) }),
    secrets: secretsOf(controller, (projectId) => basename(projects.grant(projectId).hostPath)),
    ...(tiers && { tiers }),
    ...(previews && { previews }),
    presets,
    options: { ...(idleSleepMs !== undefined && { idleSleepMs }) },
    log: line,
  });
}

/**
 * Joins saved secrets with those that 1Password gives. The caller's repoName takes the last part
 * of the granted folder, so /code/shop gives shop.
 */
function secretsOf(
  { onePassword, sandboxSecrets, settings }: Pick<Controller, "onePassword" | "sandboxSecrets" | "settings">,
  repoName: (projectId: string) => string,
): NonNullable<EngineDependencies["secrets"]> {
  return {
    saved: sandboxSecrets,
    sources: {
      repoName,
      access: (projectId) => onePassword.access(projectId),
      // Any error except OnePasswordRefused counts as an answer.
      hasAnswered: (error) => !(error instanceof OnePasswordRefused),
      resolve: (projectId, repos, injected) => onePassword.resolve(projectId, repos, injected),
    },
    dotenvDirs: secretDirs(settings),
  };
}

/**
 * A missing row gives undefined and an unlinked workspace gives null; both come out as null, so
 * callers cannot tell them apart.
 */
function threadOfWorkspace({ database }: Pick<Controller, "database">, workspaceId: string): string | null {
  const row = database.sqlite.prepare("SELECT thread_id AS threadId FROM workspaces WHERE id = ?").get(workspaceId);
  return (row?.["threadId"] as string | null | undefined) ?? null;
}

/**
 * The thread id is bound, but the condition becomes part of the SQL text. It must therefore be
 * fixed text that begins with AND, as in the calls above; left empty, any preparing or running run
 * counts.
 */
function isAtWork({ database }: Pick<Controller, "database">, threadId: string, condition = ""): boolean {
  const rows = `SELECT 1 FROM runs WHERE thread_id = ? AND status IN ('preparing', 'running') ${condition} LIMIT 1`;
  return database.sqlite.prepare(rows).get(threadId) !== undefined;
}

/** The keys of a project's local Supabase all derive from one secret of this installation. */
async function supabaseSecret(
  { installationSecrets }: Pick<Controller, "installationSecrets">,
  projectId: string,
): Promise<PresetInput> {
  // A refusal goes on as a value with its reason, not as an exception, so callers have to look for
  // refused before they use master.
  const answer = await installationSecrets.get("supabase");
  if (!answer.ok) return { refused: answer.reason };
  const master = answer.secret.toString("hex");
  return answer.isNew ? { projectId, master, notice: NEW_SUPABASE_SECRET } : { projectId, master };
}
