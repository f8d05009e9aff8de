/*
 * Settles which image a workspace's new container starts from and whether setups baked into an L2
 * image still count in it. The callback from tierOption asks forkTier and stores the answer with
 * the plan in #choices; forked later reads that entry, copies the setup outputs, then lets the
 * gate keep the setup or clear it. So the callback must have run before forked: without an entry
 * the gate finds no digest, and setup runs. Failures to copy, keep or clear are logged, not
 * thrown. kickTier stands apart and has images prepared ahead.
 */
import type { ContainerTarget } from "../adapters/docker/runner.ts";
import type { EnsuredContainer, EnsureOptions } from "../adapters/docker/workspace/workspace-containers.ts";
import type { EnvironmentPlan } from "../definition/plan/environment-plan.ts";
import { l2Config } from "../definition/plan/l2-config.ts";
import { kindOf, reasonOf } from "../failure-text.ts";
import { buildingSetups } from "../images/tiers/install-setups.ts";
import type { ForkChoice } from "./dependencies.ts";
import type { EngineContext } from "./engine-context.ts";
import type { ShellEnv } from "./shell-env.ts";

type NewContainer = Pick<EnsuredContainer, "container" | "endpoint" | "generation" | "action" | "tier">;

/** Chooses the image that a container starts from, and takes the container's first steps. */
export class ForkSetup {
  readonly #context: EngineContext;
  readonly #shellEnv: ShellEnv;
  /** What each workspace's last container was to start from, and for which plan. */
  readonly #choices = new Map<string, ForkChoice & { plan: EnvironmentPlan | undefined }>();
  /** The projects and tools whose images are being built, or were. */
  readonly #kicked = new Set<string>();

  constructor({ context, shellEnv }: { context: EngineContext; shellEnv: ShellEnv }) {
    this.#context = context;
    this.#shellEnv = shellEnv;
  }

  /** Has a new container start from the best image there is for the project. */
  tierOption(
    workspaceId: string,
    tools: readonly string[],
    plan?: EnvironmentPlan,
  ): Required<Pick<EnsureOptions, "tier">> | undefined {
    const { deps, projectOfWorkspace } = this.#context;
    const projectId = projectOfWorkspace(workspaceId);
    const { tiers } = deps;
    if (!tiers || projectId === null) return undefined;
    const sandboxId = deps.sandboxes.sandboxOfWorkspace(workspaceId);
    const source = sandboxId === null ? null : (tiers.source?.(sandboxId) ?? null);
    const config = plan ? l2Config(plan) : null;
    return {
      tier: async (location) => {
        // An L2 is asked for only with both a source and a config; without a plan, or where tiers
        // has no source, forkTier gets undefined here.
        const l2 = source !== null && config ? { source, config } : undefined;
        const choice = await tiers.images.forkTier(location, projectId, tools, l2);
        this.#choices.set(workspaceId, { ...choice, plan });
        return choice;
      },
    };
  }

  /** A container's first steps. It never fails. */
  async forked(workspaceId: string, container: NewContainer): Promise<void> {
    const { timed } = this.#context;
    // Begun here but awaited last, so writing the profile runs beside the copying and the gate.
    const profile = timed("fork.writeProfile", () => this.#shellEnv.writeProfile(container));
    if (container.action === "created" && container.tier === "L2") {
      const isCopied = await timed("fork.hydrate", () => this.#hydrate(workspaceId, container));
      await timed("fork.setupGate", () => this.#setupGate(workspaceId, container, isCopied));
    }
    await profile;
  }

  async #hydrate(workspaceId: string, { generation, ...target }: NewContainer): Promise<boolean> {
    const hydrate = this.#context.deps.tiers?.hydrate;
    // A later container gets no copy. The gate tests the generation before isCopied, so the log
    // then names the generation and not missing outputs.
    if (generation !== 1 || !hydrate) return false;
    try {
      await hydrate(target, workspaceId, this.#choices.get(workspaceId)?.hostOutputs);
      return true;
    } catch (error) {
      this.#context.log(
        `Could not copy the sandbox L2's setup outputs into the workspace (${reasonOf(error)}); setup installs them.`,
      );
      return false;
    }
  }

  /** The setups of the image count only while nothing changed that they rest on. Whatever is unclear, setup runs. */
  async #setupGate(workspaceId: string, container: NewContainer, isCopied: boolean): Promise<void> {
    const { deps, log } = this.#context;
    const { clearSetup, keepSetup } = deps.tiers ?? {};
    const target: ContainerTarget = { container: container.container, endpoint: container.endpoint };
    const reason = await this.#setupOwedReason(workspaceId, container, isCopied);
    if (reason === null) {
      try {
        // Asked inside the try, since runsCodeOnInstall may reject; keepSetup is then not called.
        const again = await this.#buildingSetups(workspaceId);
        // The assertion holds because a missing keepSetup is itself a reason, so this branch is
        // not reached without it.
        await keepSetup!(target, again);
        const but = again.length > 0 ? ` Other source changed, so these run again: ${again.join(", ")}.` : "";
        log(
          `Sandbox setup skipped on the L2 fork: the copy's setup files and the project's env files match the bake.${but}`,
        );
      } catch (error) {
        log(
          `Sandbox setup runs on the L2 fork: the bake's setup could not be kept in ${target.container} (${reasonOf(error)}).`,
        );
      }
      return;
    }
    log(`Sandbox setup runs on the L2 fork: ${reason}.`);
    try {
      await clearSetup?.(target);
    } catch (error) {
      log(`Could not clear setup markers in ${target.container} (${reasonOf(error)}).`);
    }
  }

  /** The setups that may have made something of files that are others now. */
  async #buildingSetups(workspaceId: string): Promise<string[]> {
    const { sandboxes, tiers } = this.#context.deps;
    const choice = this.#choices.get(workspaceId);
    if (choice?.stale !== "source" || !choice.plan) return [];
    const sandboxId = sandboxes.sandboxOfWorkspace(workspaceId);
    // An unknown sandbox counts as one whose installs run project code, which repeats more setups;
    // a missing runsCodeOnInstall counts as no. In the tests' plan, no gives web alone and yes
    // gives .repo, web and api.
    const isCodeRun = sandboxId === null || ((await tiers?.runsCodeOnInstall?.(sandboxId)) ?? false);
    return buildingSetups(choice.plan, { isCodeRun });
  }

  async #setupOwedReason(workspaceId: string, { generation }: NewContainer, isCopied: boolean): Promise<string | null> {
    const { sandboxes, tiers } = this.#context.deps;
    const choice = this.#choices.get(workspaceId);
    // The order decides which reason is logged when several hold: generation 2 with a stale config
    // reports the config. Stale source is no reason here; #buildingSetups deals with it.
    if (choice?.stale === "config") return "the L2 was baked for an older apps.yml";
    if (generation !== 1) return "not the sandbox's first container";
    if (!isCopied) return "the L2's setup outputs are not in the workspace";
    if (!tiers?.keepSetup) return "the bake's setup cannot be kept here";
    if (!choice?.setupDigest) return "the L2 records no reusable setup";
    if (!choice.envFingerprint) return "the L2 records no env files fingerprint";

    const sandboxId = sandboxes.sandboxOfWorkspace(workspaceId);
    // Folds an unknown sandbox, a missing reader, a rejected read and an empty answer into null,
    // so that whatever can't be read makes setup run.
    const ask = async (read: ((sandboxId: string) => Promise<string | null>) | undefined) =>
      (sandboxId !== null && (await read?.(sandboxId).catch(() => null))) || null;
    const envFiles = await ask(tiers.envFingerprint);
    if (envFiles === null) return "the project's env files could not be read";
    if (envFiles !== choice.envFingerprint) return "the project's env files changed since the bake";
    const setupFiles = await ask(tiers.setupDigest);
    if (setupFiles === null) return "the copy's setup files could not be read";
    return setupFiles === choice.setupDigest ? null : "the copy's setup files changed since the bake";
  }

  /** Has the project's images built in the background, the one with the tools once for these. */
  async kickTier(sandboxId: string, tools: readonly string[]): Promise<void> {
    const { containers, sandboxes, tiers } = this.#context.deps;
    if (!tiers) return;
    try {
      const location = await containers.workspace.location();
      const projectId = sandboxes.projectOf(sandboxId);
      // Sorted in a copy, so that the order of tools makes no second key: [b, a] and [a, b] are
      // one build.
      const key = `${projectId}:${JSON.stringify([...tools].sort())}`;
      if (!this.#kicked.has(key)) void tiers.images.prepare(location, projectId, tools);
      // Set only after location() and projectOf() succeeded, so a failure there leaves a later
      // call free to try again. The key is never removed, so one instance does not prepare the
      // same tools twice for a project.
      this.#kicked.add(key);
      await tiers.follow?.(sandboxId);
    } catch (error) {
      this.#context.log(`Could not start the sandbox L1 build (${kindOf(error)}).`);
    }
  }
}
