import { randomUUID } from "node:crypto";
import { KeyedQueue } from "#shared/keyed-queue.ts";
import { removeTree } from "../../adapters/docker/profile/host-files.ts";
import { declaredPlan } from "../../definition/plan/declared-plan.ts";
import { l2Config } from "../../definition/plan/l2-config.ts";
import type { WorkspaceAppsYamlRead } from "../../definition/workspace-apps-yaml.ts";
import { reasonOf } from "../../failure-text.ts";
import type { EngineDependencies } from "../../sandboxes/dependencies.ts";
import type { TierLocation } from "../tiers/sandbox-tiers.ts";
import type { SandboxArch } from "../tiers/tier-keys.ts";
import { l2ImageTag, localL2Keys, sandboxArch } from "../tiers/tier-keys.ts";
import type { TierProgress } from "../tiers/tier-progress.ts";
import { progressLabel } from "../tiers/tier-progress.ts";
import { TierNotReady } from "../tiers/tier-queue.ts";
import { pruneOutputs, sweepAbandonedBuilds } from "./build-remains.ts";
import type { BakeOptions } from "./l2-bake.ts";
import { BASE_NOT_BUILT, L2Bake } from "./l2-bake.ts";

export type L2BuilderOptions = BakeOptions & {
  location(): Promise<TierLocation>;
  /** What the project's repositories declare, and whether their setups may run beside each other. */
  readConfig(projectId: string): Promise<WorkspaceAppsYamlRead & { setupOrder?: "parallel" }>;
  /** Names the state of the project's files. */
  source(projectId: string): Promise<string>;
  presets?: EngineDependencies["presets"];
};

/** Bakes the images in which a project's setup has run. */
export class L2Builder {
  readonly #options: L2BuilderOptions;
  readonly #preparations = new KeyedQueue();
  /** The preparation of each project that has not begun yet. */
  readonly #waiting = new Map<string, Promise<boolean>>();
  #cleaning: Promise<void> | null = null;
  /** Docker ended during a build, which could not clean up. */
  #hasRemains = false;

  constructor(options: L2BuilderOptions) {
    this.#options = options;
  }

  /**
   * Brings the project's images up to date, and gives whether they are. A preparation under way has read the project
   * already, so that one more follows it for all who ask meanwhile. Never fails.
   */
  prebuild(projectId: string): Promise<boolean> {
    let preparation = this.#waiting.get(projectId);
    if (!preparation) {
      preparation = this.#preparations.run(projectId, () => {
        this.#waiting.delete(projectId);
        return this.#prebuild(projectId);
      });
      this.#waiting.set(projectId, preparation);
    }
    return preparation;
  }

  isPreparing(projectId: string): boolean {
    return this.#preparations.has(projectId);
  }

  async #prebuild(projectId: string): Promise<boolean> {
    if (this.#options.tiers.signal.aborted) return false;
    try {
      await this.#cleanedUp();
      return await this.#prepare(projectId);
    } catch (error) {
      this.#options.log(`Could not prepare the project's sandbox tiers (${reasonOf(error)}).`);
      return false;
    }
  }

  async #prepare(projectId: string): Promise<boolean> {
    const { log, presets, readConfig, tiers } = this.#options;
    const location = await this.#options.location();
    const arch = sandboxArch(location.arch);
    if (!arch) return false;
    const read = await readConfig(projectId);
    if (!read.ok && read.reason !== "missing") return false;
    const plan = read.ok
      ? await declaredPlan(read.repos, async () => (await presets?.secret(projectId)) ?? null)
      : null;
    const tools = plan?.tools ?? [];
    const source = await this.#options.source(projectId);
    const config = plan && l2Config(plan);
    if (!config) return tiers.prepare(location, projectId, tools);

    const baseId = await tiers.images.baseId(location);
    if (!baseId) {
      log(BASE_NOT_BUILT);
      return false;
    }
    const { key } = localL2Keys({ tools, arch, source, config, baseId });
    const tag = l2ImageTag(tiers.installationId, projectId, key);
    const parallel = read.ok && read.setupOrder === "parallel";
    return tiers.enqueue(tag, async () => {
      if (this.#hasRemains) await this.#cleanUp();
      this.#hasRemains = false;
      const l1Tag = await tiers.toolsImage(location, projectId, tools);
      if (!l1Tag && !(await tiers.images.baseId(location))) throw new TierNotReady(BASE_NOT_BUILT);
      if (!l1Tag) return false;
      if (await tiers.l2Current(location, projectId, key)) {
        await tiers.markUsed(tag);
        return true;
      }
      return this.#bake({ location, arch, projectId, l1Tag, plan, config, parallel });
    });
  }

  /** Runs the build and tells how it ended, unless the application closes meanwhile. */
  async #bake(request: ConstructorParameters<typeof L2Bake>[1] & { arch: SandboxArch }): Promise<boolean> {
    const { tiers } = this.#options;
    const report = (state: TierProgress["state"], label: string) => {
      if (!tiers.signal.aborted)
        tiers.report({ projectId: request.projectId, tier: "L2", state, label: progressLabel(label) });
    };
    const bake = new L2Bake(this.#options, request);
    try {
      const isBuilt = await bake.run();
      if (isBuilt) report("ready", "The prebuilt image is ready");
      else report("failed", bake.failure ?? "The prebuilt image was not built");
      return isBuilt;
    } catch (error) {
      report("failed", (error instanceof Error && error.message) || "The prebuilt image build stopped");
      if (tiers.signal.aborted) throw error;
      this.#hasRemains = true;
      await tiers.images.baseId(request.location).catch(() => {
        throw new TierNotReady("Docker ended during the build of the project's L2, which waits for the next request.");
      });
      throw error;
    }
  }

  /** Removes what no project needs any more, once no build needs any of it. Never fails. */
  async sweep(location: TierLocation): Promise<void> {
    const { tiers } = this.#options;
    // One that runs already has decided what goes.
    await tiers.enqueue(`sweep ${randomUUID()}`, async () => {
      await tiers.sweep(location);
      await pruneOutputs(this.#options, location);
      return true;
    });
  }

  /** Removes what builds left that the last controller did not finish. Never fails. */
  async cleanupScratch(): Promise<void> {
    await this.#cleanedUp().catch(() => {});
  }

  /** Cleans up once, before the first build. Fails while Docker can't be asked, for the next build to try again. */
  #cleanedUp(): Promise<void> {
    this.#cleaning ??= this.#cleanUp().catch((error) => {
      this.#cleaning = null;
      throw error;
    });
    return this.#cleaning;
  }

  async #cleanUp(): Promise<void> {
    const { docker, location, log, outputs, scratchDir, tiers } = this.#options;
    const { endpoint } = await location().catch(async (error) => {
      // The copies of the person's files go all the same, but for what a container left among them.
      await removeTree(scratchDir);
      throw error;
    });
    await removeTree(scratchDir, { docker, endpoint, image: tiers.baseImage });
    const count = await sweepAbandonedBuilds({ docker, tiers, endpoint });
    // Those of a build that ended just before its image was saved.
    await outputs.prune(await tiers.images.hostOutputs({ endpoint }));
    if (count > 0)
      log(`Removed what ${count === 1 ? "an interrupted L2 build" : `${count} interrupted L2 builds`} left behind.`);
  }
}
