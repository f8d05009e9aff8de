import type { RuntimeStatus } from "#ipc/provider.ts";
import type { EngineBundle } from "#lib/desktop-agent/engine-bundle.ts";
import type { Log } from "#lib/log.ts";
import { DOCKER_MISSING, DockerUnavailable } from "#sandbox/adapters/docker/docker-program.ts";
import type { DockerLocation } from "#sandbox/adapters/docker/workspace/location.ts";
import { LOCATION_REUSE_MS } from "#sandbox/adapters/docker/workspace/location.ts";
import type { WorkspaceContainers } from "#sandbox/adapters/docker/workspace/workspace-containers.ts";
import type { BaseImageStanding } from "#sandbox/images/base/base-image.ts";
import type { ImageProgress, ImageState } from "#sandbox/images/image-state.ts";
import { cutText } from "#shared/cut-text.ts";
import { Emitter } from "#shared/emitter.ts";

/** How long runs rely on an image that was there. */
const IMAGE_CONFIRM_REUSE_MS = 5 * 60_000;
/** How long an earlier image serves after it could not be replaced. A build may fail only after half an hour. */
const REPLACE_AGAIN_MS = 60 * 60_000;
/** A run waits longer than the window for a Docker that is busy. One that does not run says so at once. */
const BUSY_DOCKER_MS = 60_000;
const MAX_MESSAGE = 1_000;
const MAX_LABEL = 200;

export type PrepareImage = (location: DockerLocation, options: PrepareOptions) => Promise<boolean>;
export type PrepareOptions = {
  onState(state: ImageState): void;
  /** False only downloads it. */
  build: boolean;
};

export type LocalRuntimeOptions = {
  containers: Pick<WorkspaceContainers, "location" | "lastLocation">;
  imageStanding(location: DockerLocation): Promise<BaseImageStanding>;
  prepareImage: PrepareImage;
  /** Whether the image is fetched as soon as it is found missing. */
  automaticDownload: boolean;
  engineBundle(): Pick<EngineBundle, "state" | "message">;
  log: Log;
};

/** Whether this machine can run containers, and the image that they are made from. */
export class LocalRuntime {
  readonly #options: LocalRuntimeOptions;
  #preparation: { done: Promise<boolean>; builds: boolean } | null = null;
  /** Whether containers start from an earlier image while the new one is prepared. */
  #hasEarlier = false;
  #replacedAt = Number.NEGATIVE_INFINITY;
  #state: ImageState = { phase: "unknown", detail: null };
  readonly #states = new Emitter<[ImageState]>();
  #hasDownloadStarted = false;
  #confirmed: { daemonId: string; at: number } | null = null;

  constructor(options: LocalRuntimeOptions) {
    this.#options = options;
  }

  /** How the runtime stands. Never fails. With `check` it looks for Docker anew. */
  async status({ check = false }: { check?: boolean } = {}): Promise<RuntimeStatus> {
    const { containers, engineBundle, log } = this.#options;
    const bundle = engineBundle();
    if (bundle.state === "missing") return { state: "error", message: bundle.message };
    let location: DockerLocation;
    try {
      location = await containers.location({ refresh: check });
    } catch (error) {
      return withoutDocker(error);
    }
    if (this.#preparation && !this.#hasEarlier) return this.#preparing();
    try {
      if (!(await this.#hasImage(location))) return this.#withoutImage();
      if (this.#hasEarlier) this.#download();
    } catch (error) {
      if (error instanceof DockerUnavailable) return withoutDocker(error);
      log("The sandbox image check failed.", error);
      return {
        state: "error",
        message: "Tarnwick could not check the sandbox image. Check Docker, then try again.",
      };
    }
    const message = bundle.state === "stale" ? `Ready. ${bundle.message}` : "Docker and the sandbox image are ready.";
    return { state: "ready", message };
  }

  /** Whether containers can start. An earlier image does: what it lacks is no reason to keep anybody waiting. */
  async #hasImage(location: DockerLocation): Promise<boolean> {
    const { containers, imageStanding } = this.#options;
    try {
      const standing = await imageStanding(location);
      this.#hasEarlier = standing === "earlier";
      return standing !== "missing";
    } catch (error) {
      // Docker may have ended since it was last asked, which this tells by its own failure.
      await containers.location({ refresh: true });
      throw error;
    }
  }

  #withoutImage(): RuntimeStatus {
    const { automaticDownload } = this.#options;
    if (this.#preparation) return this.#preparing();
    if (this.#state.phase === "error") {
      const reason = (this.#state.detail ?? "unknown error").replace(/\.$/, "");
      const message = `The sandbox image build failed: ${reason}${/[?!]$/.test(reason) ? "" : "."} Try the build again.`;
      return { state: "error", message: cutText(message, MAX_MESSAGE), recovery: "build-image" };
    }
    if (this.#download()) return this.#preparing();
    const message = automaticDownload
      ? "The sandbox image (about 2 GB) is downloaded, or built on this Mac, the first time a run needs it."
      : "The sandbox image is built on this Mac the first time a run needs it (several minutes and a few GB).";
    return { state: "image-missing", message };
  }

  /** Begins with it once. Gives whether it did. */
  #download(): boolean {
    if (!this.#options.automaticDownload || this.#hasDownloadStarted) return false;
    this.#hasDownloadStarted = true;
    void this.prepareImage(() => {}, { build: false });
    return true;
  }

  #preparing(): RuntimeStatus {
    if (this.#state.phase !== "building") return { state: "image-building", message: "Preparing the sandbox image." };
    const { progress } = this.#state;
    const label = cutText(progress.label, MAX_LABEL);
    return {
      state: "image-building",
      message: `Preparing the sandbox image: ${labelOf({ ...progress, label })}.`,
      progress: { ...progress, label },
    };
  }

  /** Gets the image, or joins whoever does so already. Gives whether it can be used; never fails. */
  async prepareImage(
    onState: (state: ImageState) => void = () => {},
    { build = true }: { build?: boolean } = {},
  ): Promise<boolean> {
    const unfollow = this.#states.on(onState);
    if (this.#preparation && this.#state.phase === "building") onState(this.#state);
    try {
      // A download that fails is no end for those who may build.
      while (build && this.#preparation && !this.#preparation.builds) if (await this.#preparation.done) return true;
      this.#preparation ??= this.#begin(build);
      return await this.#preparation.done;
    } finally {
      unfollow();
    }
  }

  #begin(builds: boolean): { done: Promise<boolean>; builds: boolean } {
    this.#confirmed = null;
    const done = this.#prepare(builds).finally(() => {
      this.#preparation = null;
    });
    return { done, builds };
  }

  async #prepare(build: boolean): Promise<boolean> {
    const { containers, imageStanding, prepareImage } = this.#options;
    const onState = (state: ImageState) => this.#tell(state);
    try {
      const location = await containers.location({ refresh: true, timeoutMs: BUSY_DOCKER_MS });
      if ((await imageStanding(location).catch(() => null)) === "current") {
        onState({ phase: "ready", detail: null });
        return true;
      }
      return await prepareImage(location, { onState, build });
    } catch (error) {
      const detail = error instanceof Error ? error.message : "The sandbox image could not be prepared.";
      onState(build ? { phase: "error", detail } : { phase: "unknown", detail: null });
      return false;
    }
  }

  #tell(state: ImageState): void {
    this.#state = state;
    this.#states.tell(state);
  }

  /** Gets the image again although it was there a moment ago. */
  async restore(): Promise<void> {
    this.#confirmed = null;
    await this.ensureForRun(() => {});
  }

  /** Makes sure that a run has its image. It fails with a sentence for the run. */
  async ensureForRun(onProgress: (label: string) => void): Promise<{ built: boolean }> {
    const { containers } = this.#options;
    const confirmed = this.#confirmed;
    if (
      confirmed &&
      performance.now() - confirmed.at < IMAGE_CONFIRM_REUSE_MS &&
      containers.lastLocation?.daemonId === confirmed.daemonId
    )
      return { built: false };
    this.#confirmed = null;
    const location = await containers.location({ maxAgeMs: LOCATION_REUSE_MS, timeoutMs: BUSY_DOCKER_MS });
    if (await this.#hasImage(location)) {
      if (this.#hasEarlier) this.#replaceEarlier();
      this.#confirmed = { daemonId: location.daemonId, at: performance.now() };
      return { built: false };
    }
    const isReady = await this.prepareImage((state) => {
      if (state.phase === "building") onProgress(labelOf(state.progress));
    });
    if (isReady) return { built: true };
    const detail = this.#state.phase === "error" && this.#state.detail;
    throw new Error(detail ? `The sandbox image is not available: ${detail}` : "The sandbox image is not available.");
  }

  /** Nobody waits for it, and what went wrong is tried again later. */
  #replaceEarlier(): void {
    if (performance.now() - this.#replacedAt < REPLACE_AGAIN_MS) return;
    this.#replacedAt = performance.now();
    void this.prepareImage().then((isReady) => {
      if (!isReady)
        this.#options.log("The sandbox image could not be brought up to date. The earlier one stays in use.");
    });
  }
}

function withoutDocker(error: unknown): RuntimeStatus {
  const message =
    error instanceof DockerUnavailable ? error.message : "Docker is not reachable. Start Docker, then check again.";
  return { state: "docker-unavailable", message, ...(message === DOCKER_MISSING && { recovery: "install-docker" }) };
}

export function labelOf({ label, step }: ImageProgress): string {
  return step ? `${label} (step ${step})` : label;
}
