import { inTime } from "#shared/waiting.ts";
import {
  LABEL_INSTALLATION,
  LABEL_TIER,
  LABEL_TIER_BASE,
  LABEL_TIER_ENV_FINGERPRINT,
  LABEL_TIER_KEY,
  LABEL_TIER_PROJECT,
  LABEL_TIER_SETUP_DIGEST,
  LABEL_TIER_TOOLCHAIN,
} from "../../adapters/docker/names.ts";
import type { ContainerTarget, DockerOptions, DockerResult, DockerRunner } from "../../adapters/docker/runner.ts";
import type { Labels } from "../../adapters/docker/workspace/daemon.ts";
import type { DockerLocation } from "../../adapters/docker/workspace/location.ts";
import { type KeptData, ServiceVolumes } from "../../adapters/docker/workspace/service-volumes.ts";
import type { L2Config } from "../../definition/plan/l2-config.ts";
import { kindOf } from "../../failure-text.ts";
import type { ForkChoice } from "../../sandboxes/dependencies.ts";
import { L0_BASE_IMAGE } from "../base/base-image.ts";
import { toolSpecLabel } from "../tools/tool-entries.ts";
import { renderL1Dockerfile } from "./l1-dockerfile.ts";
import { bakedImages, chooseTier, hasItsData } from "./tier-choice.ts";
import { TierImages } from "./tier-images.ts";
import type { SandboxArch } from "./tier-keys.ts";
import { l1ImageTag, l1Labels, l2ImageTag, localL1Key, localL2Keys, sandboxArch } from "./tier-keys.ts";
import type { TierProgress } from "./tier-progress.ts";
import { buildSteps, progressLabel } from "./tier-progress.ts";
import { TierNotReady, TierQueue } from "./tier-queue.ts";
import { TierRecency } from "./tier-recency.ts";
import type { SweepReport, SweepScope } from "./tier-sweep.ts";
import { sweepTiers } from "./tier-sweep.ts";

export const TIER_BUILD_TIMEOUT_MS = 30 * 60_000;
const OUTPUT_BYTES = 64 * 1_024;
const KEPT_LINES = 8;
const MAX_TAIL = 600;
/** Has a build write into the image from what its layers were made, so that they can be used again. */
const INLINE_CACHE = ["--build-arg", "BUILDKIT_INLINE_CACHE=1"];

/** Where images are built: of the daemon's facts only these count. */
export type TierLocation = Pick<DockerLocation, "endpoint" | "arch" | "serverVersion">;

type L1Build = { projectId: string; key: string; tag: string; tools: readonly string[] };

export type SandboxTiersOptions = {
  docker: DockerRunner;
  installationId: string;
  baseImage?: string;
  /** Where it is written down when each image was last used. */
  recencyFile: string;
  projectExists(projectId: string): boolean;
  onProgress(progress: TierProgress): void;
  serviceData?: ServiceVolumes;
  log(message: string): void;
};

/** The images that are built for projects, so that the container of a new thread has less to do. */
export class SandboxTiers {
  readonly baseImage: string;
  readonly installationId: string;
  /** Keeps what services stored while an image was built. */
  readonly serviceData: ServiceVolumes;
  readonly images: TierImages;
  readonly #options: SandboxTiersOptions;
  readonly #ending = new AbortController();
  /** Runs wait for tools, and not for the setup of a project that may take half an hour: so they are built beside it. */
  readonly #tools: TierQueue;
  readonly #bakes: TierQueue;
  readonly #recency: TierRecency;
  /** Who waits for an L1, by its tag. */
  readonly #l1Waiters = new Map<string, Set<(ready: boolean) => void>>();

  constructor(options: SandboxTiersOptions) {
    const { baseImage = L0_BASE_IMAGE, docker, installationId, log, recencyFile } = options;
    this.baseImage = baseImage;
    this.installationId = installationId;
    this.serviceData =
      options.serviceData ?? new ServiceVolumes({ docker, installationId, helperImage: baseImage, log });
    this.images = new TierImages(installationId, baseImage);
    this.#options = options;
    this.#tools = new TierQueue(this.signal, log);
    this.#bakes = new TierQueue(this.signal, log);
    this.#recency = new TierRecency(recencyFile, log);
  }

  /** Aborts when the tiers close. */
  get signal(): AbortSignal {
    return this.#ending.signal;
  }

  /** Runs the build of an L2 when no other one runs, and gives whether its image is there. Never fails. */
  enqueue(name: string, build: () => Promise<boolean>): Promise<boolean> {
    return this.#bakes.enqueue(name, build);
  }

  /** Lets the project's builds that failed be tried again. */
  retryFailed(projectId: string): void {
    for (const queue of [this.#tools, this.#bakes])
      for (const tagOf of [l1ImageTag, l2ImageTag]) queue.retryFailed(tagOf(this.installationId, projectId, ""));
  }

  markUsed(tag: string): Promise<void> {
    return this.#recency.mark(tag);
  }

  report(progress: TierProgress): void {
    try {
      this.#options.onProgress(progress);
    } catch (error) {
      this.#options.log(`Could not show how an image build stands (${kindOf(error)}).`);
    }
  }

  /** Whether the project has any image. Never fails. */
  async hasTiers(location: TierLocation, projectId: string): Promise<boolean> {
    return (await this.images.list(location, projectId).catch(() => [])).length > 0;
  }

  /** Whether the project has this L2 with its data, on the present base image. Fails when Docker does not answer. */
  async l2Current(location: TierLocation, projectId: string, key: string): Promise<boolean> {
    const [images, baseId, keptData] = await Promise.all([
      this.images.list(location, projectId),
      this.images.baseId(location),
      this.images.keptData(location, projectId),
    ]);
    return bakedImages(images, { installationId: this.installationId, projectId }).some(
      ({ image: { labels } }) =>
        labels[LABEL_TIER_KEY] === key && labels[LABEL_TIER_BASE] === baseId && hasItsData(labels, keptData),
    );
  }

  /** Whether the project has an L2, on the present base image, in which all that these set up is done. */
  async hasSetUp(
    location: TierLocation,
    projectId: string,
    wanted: { tools: readonly string[]; config: L2Config; setupDigest: string; envFingerprint: string },
  ): Promise<boolean> {
    const arch = sandboxArch(location.arch);
    if (!arch) return false;
    const [images, baseId, keptData] = await Promise.all([
      this.images.list(location, projectId),
      this.images.baseId(location),
      this.images.keptData(location, projectId),
    ]);
    const { toolchain } = localL2Keys({ ...wanted, arch, source: "", baseId });
    const labels = {
      [LABEL_TIER_TOOLCHAIN]: toolchain,
      [LABEL_TIER_BASE]: baseId,
      [LABEL_TIER_SETUP_DIGEST]: wanted.setupDigest,
      [LABEL_TIER_ENV_FINGERPRINT]: wanted.envFingerprint,
    };
    return bakedImages(images, { installationId: this.installationId, projectId }).some(
      ({ image }) =>
        Object.entries(labels).every(([name, value]) => image.labels[name] === value) &&
        hasItsData(image.labels, keptData),
    );
  }

  /**
   * Builds the project's L1 when it is missing or out of date, and gives whether it is there. One that failed is tried
   * again only with `again`. Never fails.
   */
  async prepare(
    location: TierLocation,
    projectId: string,
    tools: readonly string[],
    { again = false } = {},
  ): Promise<boolean> {
    const arch = sandboxArch(location.arch);
    if (!arch) return false;
    const tag = l1ImageTag(this.installationId, projectId, localL1Key(tools, arch).key);
    if (again) this.#tools.retryFailed(tag);
    return this.#tools.enqueue(tag, async () => (await this.#ensureL1(location, projectId, tools)) !== null);
  }

  /** The same, and gives the image's tag; null when it is not there. */
  async toolsImage(location: TierLocation, projectId: string, tools: readonly string[]): Promise<string | null> {
    const arch = sandboxArch(location.arch);
    if (!arch || !(await this.prepare(location, projectId, tools))) return null;
    return l1ImageTag(this.installationId, projectId, localL1Key(tools, arch).key);
  }

  /** Waits for an L1 with these tools, also one on an earlier base image, and gives whether there is one. Never fails. */
  async awaitL1(location: TierLocation, projectId: string, tools: readonly string[]): Promise<boolean> {
    const arch = sandboxArch(location.arch);
    if (!arch) return false;
    const { key } = localL1Key(tools, arch);
    const tag = l1ImageTag(this.installationId, projectId, key);
    if (await this.images.l1Base(location, tag, projectId, key).catch(() => null)) return true;
    const { promise, resolve } = Promise.withResolvers<boolean>();
    const waiters = this.#l1Waiters.get(tag) ?? new Set();
    this.#l1Waiters.set(tag, waiters.add(resolve));
    // The build of an L2 may bring it sooner.
    void this.prepare(location, projectId, tools).then(resolve);
    const isThere = await promise;
    waiters.delete(resolve);
    return isThere;
  }

  #settleL1(tag: string, isThere: boolean): void {
    const waiters = this.#l1Waiters.get(tag);
    this.#l1Waiters.delete(tag);
    for (const settle of waiters ?? []) settle(isThere);
  }

  /** Gives the tag of the project's L1, which it may have to build; null when that failed. */
  async #ensureL1(location: TierLocation, projectId: string, wanted: readonly string[]): Promise<string | null> {
    const arch = sandboxArch(location.arch);
    if (!arch) return null;
    const { key, tools } = localL1Key(wanted, arch);
    const tag = l1ImageTag(this.installationId, projectId, key);
    let isThere = false;
    try {
      if (await this.#isCurrent(location, tag, projectId, key)) {
        isThere = true;
        await this.markUsed(tag);
        return tag;
      }
      isThere = await this.#buildL1(location, { projectId, key, tag, tools });
    } finally {
      this.#settleL1(tag, isThere);
    }
    if (!isThere) return null;
    await this.#makeRoom(location, projectId, tag);
    return tag;
  }

  #owned(projectId: string, key: string) {
    return { installationId: this.installationId, projectId, key };
  }

  /** Whether the tag is that L1, on the present base image. */
  async #isCurrent(location: TierLocation, tag: string, projectId: string, key: string): Promise<boolean> {
    const [baseId, builtOn] = await Promise.all([
      this.images.baseId(location),
      this.images.l1Base(location, tag, projectId, key),
    ]);
    return baseId !== null && baseId === builtOn;
  }

  /** A new L1 may have replaced another. */
  async #makeRoom(location: TierLocation, projectId: string, tag: string): Promise<void> {
    await this.markUsed(tag);
    await this.sweep(location, { tier: "L1", projectId, keep: tag });
  }

  async #buildL1(location: TierLocation, { projectId, key, tag, tools }: L1Build): Promise<boolean> {
    const { log } = this.#options;
    const baseId = await this.images.baseId(location);
    if (!baseId)
      throw new TierNotReady("The sandbox base image is not built yet, so its L1 waits for the next request.");
    const names = tools.map(toolSpecLabel).join(", ");
    log(`Building the sandbox L1 ${tag} (${names || "no tools"}).`);
    const label = progressLabel(names ? `Installing ${names}` : "Building the toolchain image");
    const report = (progress: Omit<TierProgress, "projectId" | "tier">) =>
      this.report({ projectId, tier: "L1", ...progress });
    report({ state: "building", label });
    const lines: string[] = [];
    const takeStep = buildSteps((step) => report({ state: "building", label, step }));
    let result: DockerResult;
    try {
      result = await this.build(location, {
        labels: l1Labels({ ...this.#owned(projectId, key), baseId }),
        tag,
        args: [...INLINE_CACHE, "-"],
        input: renderL1Dockerfile({ baseImage: this.baseImage, tools, key }),
        onLine(line) {
          if (lines.push(line) > KEPT_LINES) lines.shift();
          takeStep(line);
        },
      });
    } catch (error) {
      if (!this.signal.aborted) report({ state: "failed", label: "The toolchain image build stopped" });
      throw error;
    }
    const { code, stderr } = result;
    if (code === 0) {
      report({ state: "ready", label: "The toolchain image is ready" });
      return true;
    }
    const tail = (lines.join(" | ") || stderr.trim()).slice(-MAX_TAIL);
    log(`The sandbox L1 build failed (exit ${code}): ${tail}`);
    report({ state: "failed", label: `The toolchain image build failed (exit ${code})` });
    return false;
  }

  /** Runs `docker build`, for whoever's turn it is. */
  build(
    { endpoint }: TierLocation,
    {
      labels,
      tag,
      args,
      env,
      ...options
    }: { labels: Labels; tag: string; args: readonly string[] } & Pick<DockerOptions, "env" | "input" | "onLine">,
  ): Promise<DockerResult> {
    const labelled = Object.entries(labels).flatMap(([name, value]) => ["--label", `${name}=${value}`]);
    const command = ["--host", endpoint, "build", "--progress=plain", ...labelled, "-t", tag, ...args];
    return this.#options.docker(command, {
      ...options,
      // Older engines build by other rules without it.
      env: { ...env, DOCKER_BUILDKIT: "1" },
      timeoutMs: TIER_BUILD_TIMEOUT_MS,
      maxBytes: OUTPUT_BYTES,
      signal: this.signal,
    });
  }

  /** The image that a new container of the project starts from. It builds nothing, and never fails. */
  async forkTier(
    location: TierLocation,
    projectId: string,
    tools: readonly string[],
    l2?: { source: string; config: L2Config },
  ): Promise<ForkChoice> {
    const { installationId } = this;
    const { log } = this.#options;
    const arch = sandboxArch(location.arch);
    try {
      const choice = arch && (await this.#choose(location, { installationId, projectId, tools, arch, l2 }));
      if (choice) {
        const { onBase, ...fork } = choice;
        // Nobody waits for that.
        void this.markUsed(fork.image);
        if (!onBase)
          log(`Forking ${fork.image}, built on an earlier sandbox base image, while its replacement builds.`);
        return fork;
      }
    } catch (error) {
      log(`Could not look up the sandbox tier (${kindOf(error)}); forking from the base.`);
    }
    return { tier: "base", image: this.baseImage };
  }

  async #choose(
    location: TierLocation,
    request: {
      installationId: string;
      projectId: string;
      tools: readonly string[];
      arch: SandboxArch;
      l2: { source: string; config: L2Config } | undefined;
    },
  ) {
    const [images, baseId, keptData, uses] = await Promise.all([
      this.images.list(location, request.projectId),
      this.images.baseId(location),
      this.images.keptData(location, request.projectId),
      this.#recency.used(),
    ]);
    return chooseTier(images, { ...request, baseId, keptData, uses });
  }

  /** The volume that a service's new data starts from, which the image of the sandbox's container kept. */
  async goldenFor(
    { container, endpoint }: ContainerTarget,
    data: Pick<KeptData, "service" | "path" | "image">,
  ): Promise<string | null> {
    try {
      const forked = await this.images.ofContainer({ endpoint }, container);
      const labels = forked && (await this.images.labels({ endpoint }, forked));
      if (!labels || labels[LABEL_INSTALLATION] !== this.installationId || labels[LABEL_TIER] !== "L2") return null;
      const { [LABEL_TIER_PROJECT]: projectId = "", [LABEL_TIER_KEY]: key = "" } = labels;
      return await this.serviceData.kept(endpoint, { projectId, key, ...data });
    } catch (error) {
      this.#options.log(`Could not look up the service data to seed ${data.service} with (${kindOf(error)}).`);
      throw error;
    }
  }

  /** Removes superseded images and their data. It is for the builds of the tier, in their turn. Never fails. */
  sweep(location: TierLocation, scope?: SweepScope): Promise<SweepReport> {
    const { images } = this;
    return sweepTiers(
      { ...this.#options, images, recency: this.#recency, serviceData: this.serviceData },
      location,
      scope,
    );
  }

  /** Stops the builds under way, and waits at most that long for their end. Docker keeps the steps that they finished. */
  async close(waitMs = 0): Promise<void> {
    this.#ending.abort(new Error("The sandbox engine is closing."));
    await inTime(Promise.all([this.#tools.settled, this.#bakes.settled]), waitMs, () => {});
  }
}
