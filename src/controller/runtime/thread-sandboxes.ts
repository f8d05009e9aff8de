/*
 * Builds the sandbox engine for the controller's threads by wiring Docker adapters, stored state
 * and callbacks into one set of dependencies. Little is decided here: most callbacks pass the
 * engine's question on to the controller's threads, workspaces, settings or notifications. They
 * ask anew at each call, so the engine sees the present state and not that of its creation. The
 * helpers below answer from the database whether a thread is at work and which thread owns a
 * workspace.
 */
import { basename } from "node:path";
import { z } from "zod";
import type { Log } from "#lib/log.ts";
import { AppRunner } from "#sandbox/adapters/docker/apps/app-runner.ts";
import { sandboxProfileWriter } from "#sandbox/adapters/docker/profile/profile-writer.ts";
import type { DockerRunner } from "#sandbox/adapters/docker/runner.ts";
import { appRunnersWriter } from "#sandbox/adapters/docker/runner-files/runners-writer.ts";
import { SandboxServices } from "#sandbox/adapters/docker/services/sandbox-services.ts";
import { ServiceContainers } from "#sandbox/adapters/docker/services/service-containers.ts";
import type { WorkspaceContainers } from "#sandbox/adapters/docker/workspace/workspace-containers.ts";
import { SandboxToolchain } from "#sandbox/images/tools/sandbox-toolchain.ts";
import type { EngineDependencies } from "#sandbox/sandboxes/dependencies.ts";
import { SandboxEngine } from "#sandbox/sandboxes/engine.ts";
import type { Controller } from "../controller.ts";
import { SandboxRuntimeStore } from "../storage/sandbox-runtime.ts";
import { lstatIfPresent, safeEntryPath } from "../workspace/paths.ts";

/**
 * A setting that was never written, or that holds something other than a list of strings, reads as
 * an empty list instead of throwing.
 */
const dotenvDirsSchema = z.array(z.string()).catch([]);
const dotenvDirsSetting = (workspaceId: string) => `sandbox-secret-dotenv:${workspaceId}`;

type ThreadSandboxesOptions = {
  controller: Controller;
  docker: DockerRunner;
  containers: WorkspaceContainers;
  terminalsOpen(threadId: string): boolean;
  /** Whoever shows the thread should look again. */
  changed(threadId: string): void;
  /**
   * When undefined, the key is left out of the engine's options altogether, so that the engine's
   * own default applies.
   */
  idleSleepMs?: number | undefined;
  log: Log;
};

/** The sandboxes of this installation's threads, with all that their engine needs of the controller. */
export function threadSandboxes(options: ThreadSandboxesOptions): SandboxEngine {
  const { changed, containers, controller, docker, idleSleepMs, log, terminalsOpen } = options;
  const { database, notifications, projects, threads, workspaces } = controller;
  // Hands on the text alone, so whatever else an adapter might pass to its log does not reach the
  // controller's.
  const line = (text: string) => log(text);
  const services = new ServiceContainers({
    docker,
    installationId: database.runtimeInstallationId,
    volumes: containers.serviceData,
    log: line,
  });
  return new SandboxEngine({
    sandboxes: {
      workspace: (threadId) => workspaces.forThread(threadId),
      prepareWorkspace: (threadId) => controller.prepareWorkspace(threadId),
      sandboxOfWorkspace: (workspaceId) => threadOfWorkspace(controller, workspaceId),
      projectOf: (threadId) => threads.get(threadId).projectId,
      readConfig: async (workspaceId) => (await controller.workspaceEnvironmentConfig(workspaceId)).read,
      // The path goes through safeEntryPath together with the workspace's folder before the disk
      // is asked. If that rejects, so does this call: a refused path is not reported as a missing
      // one.
      exists: async ({ hostPath }, path) => (await lstatIfPresent(await safeEntryPath(hostPath, path))) !== null,
    },
    containers: {
      workspace: containers,
      apps: new AppRunner({ docker, log: line }),
      services: new SandboxServices({ containers: services, now: Date.now, sleep: pause, log: line }),
      toolchain: new SandboxToolchain({ docker, log: line }),
      profile: sandboxProfileWriter(docker),
      shellEnv: appRunnersWriter(docker),
    },
    activity: {
      // Busy covers every run that is preparing or running, working only those without a suspend
      // checkpoint. A running run that has one makes its thread busy but not working.
      busy: (threadId) => isAtWork(controller, threadId),
      working: (threadId) => isAtWork(controller, threadId, "AND suspend_checkpoint_json IS NULL"),
      terminalsOpen,
      viewing: (threadId) => notifications.isViewing(`thread:${threadId}`),
      archived: (threadId) => threads.get(threadId).archivedAt !== null,
      changed,
    },
    runtime: new SandboxRuntimeStore(database),
    secrets: secretsOf(controller, (projectId) => basename(projects.grant(projectId).hostPath)),
    options: { ...(idleSleepMs !== undefined && { idleSleepMs }) },
    log: line,
  });
}

/**
 * Joins what the engine needs for secrets: the saved ones, the means to resolve them for a
 * project, and the dotenv folders remembered for each workspace. The repository's name comes in as
 * a function, so that the project's folder is looked up only when asked for.
 */
function secretsOf(
  { onePassword, sandboxSecrets, settings }: Controller,
  repoName: (projectId: string) => string,
): NonNullable<EngineDependencies["secrets"]> {
  return {
    saved: sandboxSecrets,
    sources: {
      repoName,
      resolve: (projectId, repos, injected) => onePassword.resolve(projectId, repos, injected),
    },
    dotenvDirs: {
      read: (workspaceId) => dotenvDirsSchema.parse(settings.get(dotenvDirsSetting(workspaceId))),
      write(workspaceId, dirs) {
        const key = dotenvDirsSetting(workspaceId);
        // An empty list is written only over an earlier value. With nothing stored, [] leaves no
        // setting behind; after ["api"], it must be stored, or the old folder would come back at
        // the next read.
        if (dirs.length > 0 || settings.get(key) !== undefined) settings.set(key, dirs);
      },
    },
  };
}

/**
 * Null stands for both cases, a workspace that is not in the table and one whose row names no
 * thread.
 */
function threadOfWorkspace({ database }: Controller, workspaceId: string): string | null {
  const row = database.sqlite.prepare("SELECT thread_id AS threadId FROM workspaces WHERE id = ?").get(workspaceId);
  return (row?.["threadId"] as string | null | undefined) ?? null;
}

/**
 * The condition becomes part of the SQL as it stands, so it must be fixed text from the code, as
 * with the caller above; values such as the thread's id are bound. One matching row is enough,
 * hence the limit.
 */
function isAtWork({ database }: Controller, threadId: string, condition = ""): boolean {
  const rows = `SELECT 1 FROM runs WHERE thread_id = ? AND status IN ('preparing', 'running') ${condition} LIMIT 1`;
  return database.sqlite.prepare(rows).get(threadId) !== undefined;
}

/** Who waits for a sandbox keeps no controller alive by it. */
function pause(ms: number): Promise<void> {
  // Unref lets the process exit while the timer is pending, in which case the promise never
  // settles. Code after such a pause must not be counted on to run at shutdown.
  return new Promise((resolve) => void setTimeout(resolve, ms).unref());
}
