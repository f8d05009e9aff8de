import { join } from "node:path";
import { QUIT_DOCKER_KILL_GRACE_MS, QUIT_DOCKER_SETTLE_MS, QUIT_SUBSYSTEMS_MS } from "#ipc/quit-budget.ts";
import type { EngineBundle } from "#lib/desktop-agent/engine-bundle.ts";
import type { Log } from "#lib/log.ts";
import { DockerUnavailable } from "#sandbox/adapters/docker/docker-program.ts";
import { DockerClosing } from "#sandbox/adapters/docker/runner.ts";
import type { EnsuredContainer, EnsureHooks } from "#sandbox/adapters/docker/workspace/workspace-containers.ts";
import { WorkspaceContainers, WorkspaceImageMissing } from "#sandbox/adapters/docker/workspace/workspace-containers.ts";
import { baseImageStanding, ensureBaseImage, L0_BASE_IMAGE } from "#sandbox/images/base/base-image.ts";
import { L0_DOCKERFILE } from "#sandbox/images/base/dockerfile.ts";
import { type DockerRoom, dockerRoom } from "#sandbox/images/docker-room.ts";
import type { BridgeAsset } from "#sandbox/previews/bridge-tag.ts";
import type { SandboxEngine } from "#sandbox/sandboxes/engine.ts";
import { sentenceOf } from "../../base/sentence-of.ts";
import type { MachineDocker } from "../../runtime/docker.ts";
import { machineDocker } from "../../runtime/docker.ts";
import { LocalRuntime } from "../../runtime/local-runtime.ts";
import { ShellService } from "../../runtime/terminals/shell-service.ts";
import { Sandboxes } from "../../storage/sandboxes.ts";
import { reclaimPastTurns } from "../../storage/threads/past-turns.ts";
import type { ProjectImagesOptions } from "./project-images.ts";
import { ProjectImages } from "./project-images.ts";
import type { ThreadSandboxesOptions } from "./thread-sandboxes.ts";
import { threadSandboxes } from "./thread-sandboxes.ts";

/** Most containers have ended by then. The others go on to by themselves. */
const MOST_CONTAINERS_MS = 750;

type ContainerRuntimeOptions = {
  controller: ProjectImagesOptions["controller"] & ThreadSandboxesOptions["controller"];
  /** The person's own environment. */
  env: NodeJS.ProcessEnv;
  /** Docker's program; null for a machine without. By default it is looked for. */
  dockerBinary?: string | null | undefined;
  /** Where images for sandboxes are published. Without it they are built here. */
  imageRepository?: string | undefined;
  engineBundle(): Pick<EngineBundle, "state" | "message">;
  /** Whoever shows the thread should look again. */
  changed(threadId: string): void;
  /** A thread's last terminal closed. */
  terminalsClosed(threadId: string): void;
  environmentOnDemand?: boolean | undefined;
  idleSleepMs?: number | undefined;
  /** Caddy's program, which serves previews; null for a machine without. By default it is looked for. */
  caddyBinary?: string | null | undefined;
  /** What the window needs in previewed pages. */
  previewBridge?: BridgeAsset | null | undefined;
  log: Log;
};

/** Docker on this machine, and everything of the application that stands on it. */
export class ContainerRuntime {
  readonly docker: MachineDocker;
  readonly containers: WorkspaceContainers;
  readonly images: LocalRuntime;
  readonly projectImages: ProjectImages;
  readonly sandboxes: SandboxEngine;
  readonly terminals: ShellService;
  readonly #controller: ContainerRuntimeOptions["controller"];
  readonly #log: Log;

  constructor(options: ContainerRuntimeOptions) {
    const { caddyBinary, changed, controller, env, dockerBinary, engineBundle, idleSleepMs, imageRepository, log } =
      options;
    const { database } = controller;
    this.#controller = controller;
    this.#log = log;
    const docker = machineDocker(env, dockerBinary);
    this.docker = docker;
    const containers = new WorkspaceContainers({
      docker: docker.run,
      installationId: database.runtimeInstallationId,
      image: L0_BASE_IMAGE,
      store: new Sandboxes(database),
      log,
    });
    this.containers = containers;
    const images = new LocalRuntime({
      containers,
      imageStanding: ({ endpoint }) => baseImageStanding(docker.run, endpoint, L0_DOCKERFILE),
      prepareImage: ({ endpoint }, preparation) =>
        ensureBaseImage({
          docker: docker.run,
          endpoint,
          dockerfile: L0_DOCKERFILE,
          stageDir: join(database.dataDir, "image-build"),
          repository: imageRepository,
          ...preparation,
        }),
      automaticDownload: imageRepository !== undefined,
      engineBundle,
      log,
    });
    this.images = images;
    this.projectImages = new ProjectImages({
      controller,
      docker: docker.run,
      containers,
      enabled: env["TARN_LOCAL_PROJECT_IMAGES"] !== "0",
      toolsToStartWith: (workspace) => this.sandboxes.toolsToStartWith(workspace),
      log,
    });
    const sandboxes = threadSandboxes({
      controller,
      env,
      docker: docker.run,
      containers,
      images: this.projectImages,
      caddyBinary,
      previewBridge: options.previewBridge,
      terminalsOpen: (threadId) => this.terminals.countForThread(threadId) > 0,
      terminalsAtWork: (threadId) => this.terminals.isAtWork(threadId),
      changed,
      environmentOnDemand: options.environmentOnDemand,
      idleSleepMs,
      log,
    });
    this.sandboxes = sandboxes;
    this.terminals = new ShellService({
      ensure: (workspace) => sandboxes.ensureForTerminal(workspace),
      installationId: database.runtimeInstallationId,
      onClosed: (threadId) => {
        if (this.terminals.countForThread(threadId) === 0) options.terminalsClosed(threadId);
      },
      log,
    });
  }

  /** Gives a run its container. */
  ensureForRun(workspace: { id: string; hostPath: string }, hooks: EnsureHooks = {}): Promise<EnsuredContainer> {
    return this.#withImage(() => this.sandboxes.ensureForRun(workspace, hooks));
  }

  /** Gives a side question its container, which a run may be using. */
  ensureForAside(workspace: { id: string; hostPath: string }): Promise<EnsuredContainer> {
    return this.#withImage(() => this.sandboxes.ensureForAside(workspace));
  }

  /** Gives a run its container back that ended under it, or tells why that can't be. */
  async reviveForRun(threadId: string): Promise<{ problem: string | null }> {
    const workspace = this.#controller.workspaces.forThread(threadId);
    if (!workspace) return { problem: "The thread has no copy of the project." };
    try {
      await this.#withImage(() => this.sandboxes.reviveForRun(threadId, workspace));
      return { problem: null };
    } catch (error) {
      // The run asks again and again, and tells the person.
      if (!(error instanceof DockerClosing || error instanceof DockerUnavailable))
        this.#log("The sandbox of a run ended, and can't be started again yet.", error);
      return { problem: sentenceOf(error, "Docker did not say why.") };
    }
  }

  /** The person may have removed the image since it was used last. */
  async #withImage<Result>(work: () => Promise<Result>): Promise<Result> {
    try {
      return await work();
    } catch (error) {
      if (!(error instanceof WorkspaceImageMissing)) throw error;
      await this.images.restore();
      return work();
    }
  }

  /** Finds out what became of the containers that the last controller left. Never fails. */
  async reconcile(): Promise<void> {
    const { adopted, removed, resolved } = await this.containers.reconcile();
    this.sandboxes.resumeStarts();
    void this.projectImages.sweep();
    if (removed.length + resolved.length === 0) return;
    this.#log(
      `Docker reconciliation: adopted ${adopted.length}, removed ${removed.length}, resolved ${resolved.length}.`,
    );
  }

  /**
   * Puts to sleep what nobody uses, and gives back what archived threads hold in Docker, and all that the turns of bots
   * left. It never fails.
   */
  async tidy(): Promise<void> {
    if (await this.sandboxes.removeLeft()) await this.#removeUnneeded();
    await reclaimPastTurns(this.#controller.database, this.#log);
    await this.sandboxes.sweep();
  }

  /** Gives back to Docker all that removed projects hold there. It never fails. */
  async projectRemoved(): Promise<void> {
    await this.sandboxes.removeLeft();
    await this.#removeUnneeded();
  }

  /** Goes on to what containers held on to that are gone. */
  async #removeUnneeded(): Promise<void> {
    try {
      await this.containers.removeAbandonedData();
    } catch (error) {
      this.#log("Could not remove the service data of removed projects. The next start tries again.", error);
    }
    // Nobody waits for it, since it waits for image builds.
    void this.projectImages.sweep();
  }

  /** What Docker keeps; null when it does not tell. It never fails. */
  async dockerRoom(): Promise<DockerRoom | null> {
    try {
      const { endpoint } = await this.containers.location({ refresh: true });
      return await dockerRoom(endpoint);
    } catch (error) {
      if (!(error instanceof DockerUnavailable)) this.#log("Could not measure what Docker keeps.", error);
      return null;
    }
  }

  /** A check for after the close, which fails while a container may still write to the app data. */
  backupQuiescenceCheck(): () => Promise<void> {
    return this.containers.backupQuiescenceCheck();
  }

  /**
   * Ends all containers for a quit, and the commands that still work on them. Never fails. Who needs the containers to have
   * ended waits a few seconds at most.
   */
  async quit({ untilEnded }: { untilEnded: boolean }): Promise<void> {
    const { containers } = this;
    await Promise.all([containers.stopAll(untilEnded ? QUIT_SUBSYSTEMS_MS : MOST_CONTAINERS_MS), this.close()]);
    await containers.stopRest();
  }

  /** Ends what still runs of Docker's program. */
  async close(): Promise<void> {
    const { stopped } = await this.docker.run.drain(QUIT_DOCKER_SETTLE_MS, QUIT_DOCKER_KILL_GRACE_MS);
    if (stopped === 0) return;
    this.#log(`Stopped ${stopped} Docker command(s) still running at close; the next start reconciles what they left.`);
  }
}
