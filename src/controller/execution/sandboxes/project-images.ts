import { dirname, join } from "node:path";
import type { TierBuild } from "#ipc/environment.ts";
import type { SandboxStarter } from "#ipc/threads.ts";
import type { Log } from "#lib/log.ts";
import { AppRunner } from "#sandbox/adapters/docker/apps/app-runner.ts";
import type { DockerRunner } from "#sandbox/adapters/docker/runner.ts";
import type { WorkspaceContainers } from "#sandbox/adapters/docker/workspace/workspace-containers.ts";
import { declaredPlan } from "#sandbox/definition/plan/declared-plan.ts";
import type { EnvironmentPlan } from "#sandbox/definition/plan/environment-plan.ts";
import { l2Config } from "#sandbox/definition/plan/l2-config.ts";
import { l2ClearSetup, l2Hydrator, l2KeepSetup } from "#sandbox/images/bake/fork-steps.ts";
import { L2Builder } from "#sandbox/images/bake/l2-builder.ts";
import { L2OutputsCacheStore } from "#sandbox/images/bake/outputs-cache.ts";
import { removeOldBaseImages } from "#sandbox/images/base/base-image.ts";
import { removeOldServiceImages } from "#sandbox/images/service-images.ts";
import { buildingSetups, runsCodeOnInstall } from "#sandbox/images/tiers/install-setups.ts";
import { SandboxTiers } from "#sandbox/images/tiers/sandbox-tiers.ts";
import { setupFilesDigest } from "#sandbox/images/tiers/setup-files.ts";
import type { EngineDependencies, Services } from "#sandbox/sandboxes/dependencies.ts";
import { pause } from "#sandbox/timing.ts";
import type { Controller } from "../../facade/controller.ts";
import { checkpointDigest } from "../../workspace/copies/checkpoint.ts";
import { projectSourceHead, projectSourceKey } from "../../workspace/copies/copy-source.ts";
import { syncEnvFiles, syncedEnvFingerprint } from "../../workspace/env-files/env-sync.ts";
import { detectFolderLayout } from "../../workspace/folders/layout.ts";
import type { Checkpoint } from "../../workspace/records.ts";
import { AppsYamlWatcher } from "./apps-file-watcher.ts";
import { TierBuilds } from "./tier-builds.ts";
import { TIER_REFRESH_LAUNCH_DELAY_MS, TierRefresh } from "./tier-refresh.ts";

const RUN_SETUP_WAIT_MS = 120_000;
const RUN_SETUP_POLL_MS = 500;

export type ProjectImagesOptions = {
  controller: Pick<
    Controller,
    | "database"
    | "prebuildProjectSource"
    | "prebuiltSources"
    | "projectEnvironmentConfig"
    | "projectSource"
    | "projects"
    | "settings"
    | "snapshotProjectSource"
    | "threads"
    | "workspaces"
  >;
  docker: DockerRunner;
  containers: WorkspaceContainers;
  /** False where each container sets itself up. */
  enabled: boolean;
  /** The tools that the thread's next container starts with; none while it keeps the one that it has. */
  toolsToStartWith(workspace: { id: string; hostPath: string }): Promise<readonly string[]>;
  log: Log;
};

/** What projects' own images are baked with. */
type Baking = { services: Services; presets: NonNullable<EngineDependencies["presets"]> };

/** The images with which new threads of a project start in seconds, and what keeps them fresh. */
export class ProjectImages {
  readonly tiers: SandboxTiers;
  readonly builds = new TierBuilds();
  readonly #options: ProjectImagesOptions;
  readonly #outputs: L2OutputsCacheStore;
  readonly #watcher: AppsYamlWatcher;
  /** Of the checkpoint of each copy, which is as large as its repository. */
  readonly #sources = new WeakMap<Checkpoint, string>();
  /** The states for which an image was made, or could not be. */
  readonly #followed = new Set<string>();
  #presets: EngineDependencies["presets"];
  #builder: L2Builder | null = null;
  #refresh: TierRefresh | null = null;
  #isClosed = false;

  constructor(options: ProjectImagesOptions) {
    const { containers, controller, docker, log } = options;
    const { database } = controller;
    this.#options = options;
    this.tiers = new SandboxTiers({
      docker,
      installationId: database.runtimeInstallationId,
      recencyFile: join(database.dataDir, "sandbox-tiers.json"),
      // One that the person removed gets new images when its folder is opened again.
      projectExists: (projectId) => this.#isShown(projectId),
      onProgress: (progress) => this.builds.record(progress),
      serviceData: containers.serviceData,
      log: (line) => log(line),
    });
    this.#outputs = new L2OutputsCacheStore(join(database.dataDir, "prebuilt-l2"));
    this.#watcher = new AppsYamlWatcher({
      projects: () => this.#shownProjects().map(({ id, grant, repoDirs }) => ({ id, root: grant.hostPath, repoDirs })),
      fingerprint: async (projectId) => (await controller.projectEnvironmentConfig(projectId)).fingerprint,
      changed: async (projectId) => (await this.hasImages(projectId)) && this.prebuild(projectId),
      log,
    });
  }

  /** The person may have removed the others' folders too. */
  #shownProjects() {
    return this.#options.controller.projects.list().filter(({ removedAt }) => !removedAt);
  }

  #isShown(projectId: string): boolean {
    const { sqlite } = this.#options.controller.database;
    return sqlite.prepare("SELECT 1 FROM projects WHERE id = ? AND removed_at IS NULL").get(projectId) !== undefined;
  }

  /** Comes after the services, which look here for what their data starts from. */
  bakeWith({ services, presets }: Baking): void {
    const { containers, controller, docker, enabled, log } = this.#options;
    this.#presets = presets;
    if (!enabled) return;
    const line = (text: string) => log(text);
    this.#builder = new L2Builder({
      docker,
      tiers: this.tiers,
      apps: new AppRunner({ docker, log: line }),
      services,
      outputs: this.#outputs,
      scratchDir: join(controller.database.dataDir, "tier-builds"),
      location: async () => {
        // Which removes every container that no thread has.
        await containers.reconcile();
        return containers.location();
      },
      readConfig: async (projectId) => (await controller.projectEnvironmentConfig(projectId)).read,
      source: async (projectId) => {
        await this.#afterRunSetup();
        const { checkpoint, digest } = await controller.prebuildProjectSource(projectId);
        return projectSourceKey(projectSourceHead(checkpoint), digest);
      },
      copyProject: async (projectId, folder) => {
        const { digest, files, hashes, head } = await controller.snapshotProjectSource(projectId, folder);
        const { root } = await controller.projectSource(projectId);
        const env = await syncEnvFiles({
          source: root,
          copyRoot: folder,
          checkpoint: { files: Object.fromEntries(files.map((path) => [path, null])) },
          stateDir: dirname(folder),
          layout: await detectFolderLayout(root),
        });
        return { source: projectSourceKey(head, digest), files, hashes, env };
      },
      presets,
      log: line,
    });
  }

  /** What the sandboxes' engine needs to start containers from the images. */
  forEngine(): EngineDependencies["tiers"] {
    const { controller, docker, enabled } = this.#options;
    if (!enabled) return undefined;
    const hydrate = l2Hydrator(docker);
    const copyOf = (threadId: string) => controller.workspaces.forThread(threadId);
    return {
      images: this.tiers,
      follow: (threadId) => this.#follow(threadId),
      hydrate: async (target, workspaceId, hostOutputs) => {
        const { hostPath } = controller.workspaces.get(workspaceId);
        if (hostOutputs && (await this.#outputs.hydrate(hostOutputs, hostPath))) return;
        await hydrate(target);
      },
      keepSetup: l2KeepSetup(docker),
      clearSetup: l2ClearSetup(docker),
      envFingerprint: async (threadId) => {
        const copy = copyOf(threadId);
        return copy && syncedEnvFingerprint(dirname(copy.hostPath));
      },
      setupDigest: async (threadId) => {
        const copy = copyOf(threadId);
        return copy?.checkpoint ? setupFilesDigest(copy.hostPath, Object.keys(copy.checkpoint.files)) : null;
      },
      runsCodeOnInstall: async (threadId) => {
        const copy = copyOf(threadId);
        return !copy?.checkpoint || runsCodeOnInstall(copy.hostPath, Object.keys(copy.checkpoint.files));
      },
      source: (threadId) => {
        const checkpoint = copyOf(threadId)?.checkpoint;
        return checkpoint ? this.#sourceOf(checkpoint) : null;
      },
    };
  }

  /**
   * Brings the project's image up to date with a run, once for each state in which new threads would have more to set up.
   * Where setups only install packages, that is one with other lock files, tools or settings, and else every commit.
   */
  async #follow(threadId: string): Promise<void> {
    const { containers, controller } = this.#options;
    const copy = controller.workspaces.forThread(threadId);
    if (!copy?.checkpoint || this.#isClosed) return;
    const { projectId } = copy;
    const plan = await this.#plan(projectId);
    const config = plan && l2Config(plan);
    const paths = Object.keys(copy.checkpoint.files);
    const location = await containers.location();
    const made = { tools: plan?.tools ?? [], config };
    let files: unknown = null;
    if (config) {
      const isCodeRun = await runsCodeOnInstall(copy.hostPath, paths);
      if (buildingSetups(plan, { isCodeRun }).length > 0) files = (await controller.projectSource(projectId)).head;
      else {
        const setupDigest = await setupFilesDigest(copy.hostPath, paths);
        const envFingerprint = (await syncedEnvFingerprint(dirname(copy.hostPath))) ?? "";
        files = { setupDigest, envFingerprint };
        if (await this.tiers.hasSetUp(location, projectId, { ...made, config, setupDigest, envFingerprint })) return;
      }
    }
    const state = JSON.stringify([projectId, await this.tiers.images.baseId(location), made, files]);
    if (this.#followed.has(state)) return;
    this.#followed.add(state);
    void this.prebuild(projectId);
  }

  #sourceOf(checkpoint: Checkpoint): string {
    const known = this.#sources.get(checkpoint);
    if (known) return known;
    const source = projectSourceKey(projectSourceHead(checkpoint), checkpointDigest(checkpoint));
    this.#sources.set(checkpoint, source);
    return source;
  }

  /** Brings the project's images up to date. It never fails. */
  async prebuild(projectId: string): Promise<boolean> {
    return !this.#isClosed && ((await this.#builder?.prebuild(projectId)) ?? false);
  }

  /**
   * Whether there are images to bring up to date when the project's apps files change, or the first are in the making. A
   * project that was never used needs none yet. It never fails.
   */
  async hasImages(projectId: string): Promise<boolean> {
    const { containers, log } = this.#options;
    if (!this.#builder || this.#isClosed) return false;
    if (this.#builder.isPreparing(projectId)) return true;
    try {
      return await this.tiers.hasTiers(await containers.location(), projectId);
    } catch (error) {
      log("Could not refresh the project's sandbox tiers after an apps.yml change.", error);
      return false;
    }
  }

  latestBuild(projectId: string): TierBuild | null {
    return this.builds.view(projectId);
  }

  /**
   * Has a run that gets a new container wait for the image with its tools. It never fails: containers can install them
   * too.
   */
  async awaitToolchain(
    threadId: string,
    onProgress: (progress: string) => void,
  ): Promise<"ready" | "built" | "failed"> {
    const { containers, controller, enabled, log, toolsToStartWith } = this.#options;
    const workspace = controller.workspaces.forThread(threadId);
    if (!enabled || !workspace) return "ready";
    try {
      const tools = await toolsToStartWith(workspace);
      if (tools.length === 0) return "ready";
      const location = await containers.location();
      const awaitL1 = () => this.tiers.awaitL1(location, workspace.projectId, tools);
      return await this.builds.awaitToolchain(workspace.projectId, awaitL1, onProgress);
    } catch (error) {
      log("Could not prepare the project's toolchain image; the sandbox starts from the base image.", error);
      return "failed";
    }
  }

  /** Whether a new thread of the project would find everything set up. */
  async isReady({ projectId, baseBranch }: Pick<SandboxStarter, "projectId" | "baseBranch">): Promise<boolean> {
    const { containers, controller, enabled } = this.#options;
    if (!enabled || this.#isClosed) return false;
    const plan = await this.#plan(projectId);
    const config = plan && l2Config(plan);
    if (!config) return false;
    const { head } = await controller.projectSource(projectId, baseBranch);
    const l2 = { source: projectSourceKey(head), config };
    return (await this.tiers.forkTier(await containers.location(), projectId, plan.tools, l2)).tier === "L2";
  }

  async #plan(projectId: string): Promise<EnvironmentPlan | null> {
    const { read } = await this.#options.controller.projectEnvironmentConfig(projectId);
    if (!read.ok) return null;
    return declaredPlan(read.repos, async () => (await this.#presets?.secret(projectId)) ?? null);
  }

  /** Begins to follow the projects. `fetch` brings their new commits. */
  async start(fetch: (projectId: string) => Promise<unknown>): Promise<void> {
    const { containers, controller, log } = this.#options;
    if (!this.#builder) return;
    await this.#builder.cleanupScratch();
    if (this.#isClosed) return;
    this.#refresh = new TierRefresh({
      projects: () => this.#shownProjects().map(({ id }) => id),
      settings: controller.settings,
      dockerRuns: () => containers.dockerRuns(),
      build: async (projectId) => {
        this.tiers.retryFailed(projectId);
        await fetch(projectId);
        return this.prebuild(projectId);
      },
      log,
    });
    this.#refresh.start(TIER_REFRESH_LAUNCH_DELAY_MS);
    await this.followProjects();
  }

  /** A project was opened, or its folder changed. */
  async projectGranted(projectId: string): Promise<void> {
    if (!this.#builder) return;
    // An image may have failed because the project was removed meanwhile.
    this.tiers.retryFailed(projectId);
    await Promise.all([this.prebuild(projectId), this.followProjects()]);
  }

  /** Watches the folders of the projects that there are now, and no others. */
  async followProjects(): Promise<void> {
    if (this.#builder) await this.#watcher.sync();
  }

  /** Removes what no project needs any more. */
  async sweep(): Promise<void> {
    const { containers, controller, docker, log } = this.#options;
    await controller.prebuiltSources
      .removeOthers((projectId) => this.#isShown(projectId))
      .catch((error) => log("Could not remove what was copied ahead for removed projects.", error));
    const location = containers.lastLocation;
    if (!location) return;
    await this.#builder?.sweep(location);
    await removeOldServiceImages({ docker, images: this.tiers.images }, location, () => this.#serviceImages()).catch(
      (error) => log("Could not remove images of services that no project has.", error),
    );
    await removeOldBaseImages(docker, location.endpoint);
  }

  /** The images of the services that projects declare; null when one of them does not tell. */
  async #serviceImages(): Promise<Set<string> | null> {
    const images = new Set<string>();
    for (const { id } of this.#shownProjects()) {
      const config = await this.#options.controller.projectEnvironmentConfig(id).catch(() => null);
      if (!config || (!config.read.ok && config.read.reason !== "missing")) return null;
      const plan = await this.#plan(id);
      if (plan?.unknown) return null;
      for (const { image } of plan?.services.run ?? []) images.add(image);
    }
    return images;
  }

  async close(waitMs: number): Promise<void> {
    this.#isClosed = true;
    this.#refresh?.close();
    this.#watcher.close();
    await this.tiers.close(waitMs);
  }

  /** A prompt's own preparation has the disk first. */
  async #afterRunSetup(): Promise<void> {
    const { sqlite } = this.#options.controller.database;
    const preparing = sqlite.prepare(
      `SELECT 1 FROM runs WHERE status = 'preparing' AND engine_dispatch_key IS NULL
       AND suspend_checkpoint_json IS NULL LIMIT 1`,
    );
    const until = Date.now() + RUN_SETUP_WAIT_MS;
    while (!this.#isClosed && Date.now() < until && preparing.get()) await pause(RUN_SETUP_POLL_MS);
  }
}
