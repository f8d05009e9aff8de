import type { UnitState } from "../adapters/docker/apps/app-records.ts";
import { DockerUnavailable } from "../adapters/docker/docker-program.ts";
import type { ContainerTarget } from "../adapters/docker/runner.ts";
import type { ServiceStarts } from "../adapters/docker/services/service-records.ts";
import type { EnsureOptions } from "../adapters/docker/workspace/workspace-containers.ts";
import { WorkspaceImageMissing } from "../adapters/docker/workspace/workspace-containers.ts";
import type { EnvironmentPlan, PlannedApp, RuntimePlan } from "../definition/plan/environment-plan.ts";
import { kindOf, reasonOf } from "../failure-text.ts";
import type { LoadedPlan, SandboxWorkspace } from "./dependencies.ts";
import type { EngineContext } from "./engine-context.ts";
import type { EnvironmentReads } from "./environment-reads.ts";
import type { ForkSetup } from "./fork-setup.ts";
import type { Launcher } from "./launcher.ts";
import { setupUnitNames } from "./launcher.ts";
import type { Recreation } from "./recreation.ts";
import { startsWithSandbox } from "./recreation.ts";
import type { RuntimePlans } from "./runtime-plans.ts";
import type { SandboxModes } from "./sandbox-modes.ts";
import { SandboxRefused } from "./sandbox-refused.ts";
import type { ShellEnv } from "./shell-env.ts";
import type { StartFailures } from "./start-failures.ts";
import type { SandboxWorkflows } from "./workflows.ts";

/** The parts of the engine. Every workflow works with them. */
export type EngineParts = {
  context: EngineContext;
  forks: ForkSetup;
  launcher: Launcher;
  modes: SandboxModes;
  plans: RuntimePlans;
  reads: EnvironmentReads;
  recreation: Recreation;
  shellEnv: ShellEnv;
  startFailures: StartFailures;
  workflows: SandboxWorkflows;
};

/** What several workflows do on their way. None of this may wait for a workflow of the same sandbox. */
export class SandboxSteps {
  readonly #parts: EngineParts;

  constructor(parts: EngineParts) {
    this.#parts = parts;
  }

  /** Refuses what has no apps to work on. With `prepare` a missing copy is made. */
  async loadForChange(sandboxId: string, { prepare }: { prepare: boolean }): Promise<LoadedPlan> {
    const { sandboxes } = this.#parts.context.deps;
    const workspace = prepare ? await sandboxes.prepareWorkspace(sandboxId) : sandboxes.workspace(sandboxId);
    const loaded = await this.#parts.reads.load(workspace);
    switch (loaded.kind) {
      case "ok":
        return loaded;
      case "none":
        throw new SandboxRefused("This project has no apps.yml, so there are no apps to run.", "no-apps");
      case "not-prepared":
        throw new SandboxRefused("This sandbox has no workspace yet.");
      case "invalid":
        throw new SandboxRefused(`apps.yml cannot be used: ${loaded.message}`, "invalid-apps");
    }
  }

  /** Brings the container up as its apps need it. It replaces one only while nobody works in it. */
  async ensureForApps(
    sandboxId: string,
    loaded: LoadedPlan,
    { servicesAlongside = true, servicesInBackground = false } = {},
  ): Promise<ContainerTarget> {
    const { workspace, plan } = loaded;
    const { context, forks, modes, recreation } = this.#parts;
    const { activity, containers } = context.deps;
    const mayReplace = !activity.busy(sandboxId) && !this.terminalsOpen(sandboxId);
    await recreation.noteRunningBeforeRecreation(workspace.id, plan, mayReplace);
    const ensured = await context.timed("fork.sandboxEnsure", async () => {
      try {
        return await containers.workspace.ensure(workspace, {}, this.layout(workspace.id, plan, mayReplace));
      } catch (error) {
        if (!(error instanceof WorkspaceImageMissing)) throw error;
        throw new SandboxRefused(
          "The workspace container image is not built yet. Start a run in this sandbox first; it builds the image.",
        );
      }
    });
    const target = targetOf(ensured);
    modes.awake(workspace.id);
    this.keepFiles(loaded);
    await recreation.afterEnsure(workspace.id, ensured, target);
    // They come up beside the container's first steps, during which nobody else may work on it.
    const services =
      ensured.action === "created" && servicesAlongside
        ? context.timed("fork.servicesAlongside", () => this.beginServices(target, workspace.id, plan))
        : null;
    await context.timed("fork.forked", () => forks.forked(workspace.id, ensured));
    if (services && !servicesInBackground)
      await this.waitServices(target, workspace.id, plan, await this.#parts.workflows.aside(() => services));
    return target;
  }

  /** The container that a plan asks for. While not all of the plan is known, one that was made stays as it is. */
  layout(workspaceId: string, plan: EnvironmentPlan, mayReplace: boolean): EnsureOptions {
    const { context, forks } = this.#parts;
    const tier = forks.tierOption(workspaceId, plan.tools, plan);
    if (plan.unknown && context.deps.containers.workspace.receipt(workspaceId)) return { ...tier };
    return { ports: plan.ports, recreate: mayReplace, ...tier };
  }

  /** Has the workspace keep the apps files that its container was just set up with. */
  keepFiles({ files, workspace }: Pick<LoadedPlan, "files" | "workspace">): void {
    const { deps, log } = this.#parts.context;
    try {
      deps.sandboxes.keepConfig?.(workspace.id, files);
    } catch (error) {
      log(`Could not note the apps files that a sandbox was set up with (${reasonOf(error)}).`);
    }
  }

  terminalsOpen(sandboxId: string | null): boolean {
    if (sandboxId === null) return false;
    try {
      return this.#parts.context.deps.activity.terminalsOpen(sandboxId);
    } catch {
      return true; // What can't be read counts as open: a replaced container would end them.
    }
  }

  /** Starts services and keeps the sandbox's turn. Gives those that it started, and never fails: the status tells. */
  async beginServices(
    target: ContainerTarget,
    workspaceId: string,
    plan: Pick<EnvironmentPlan, "services" | "unknown">,
  ): Promise<string[]> {
    const { context } = this.#parts;
    const { services } = context.deps.containers;
    if (!services) return [];
    try {
      const serviceTarget = { ...target, workspaceId };
      return await services.ensure(serviceTarget, context.servicePlan(plan), "with-sandbox", { settle: false });
    } catch (error) {
      context.log(`Could not start the sandbox's services (${kindOf(error)}).`);
      return [];
    }
  }

  /**
   * Starts services, and names those that it started. While their images are fetched, and while they come up, others have
   * their turn at the sandbox.
   */
  async ensureServices(
    target: ContainerTarget,
    workspaceId: string,
    plan: Pick<EnvironmentPlan, "services" | "unknown">,
    which: ServiceStarts,
    options: { names?: readonly string[]; onWork?: () => void } = {},
  ): Promise<string[]> {
    const { context, workflows } = this.#parts;
    const { services } = context.deps.containers;
    if (!services) return [];
    const serviceTarget = { ...target, workspaceId };
    const started = await workflows.asideOnceLong((onFetch) =>
      services.ensure(serviceTarget, context.servicePlan(plan), which, { ...options, onFetch, settle: false }),
    );
    await this.waitServices(target, workspaceId, plan, started);
    return started;
  }

  /** Nobody could see or stop what goes on after it was taken out of the apps file. */
  async endUndeclared(workspaceId: string, { apps, setupOnly, unknown }: EnvironmentPlan): Promise<void> {
    const { context } = this.#parts;
    if (unknown) return;
    const declared = [...apps, ...setupOnly].map(({ name }) => name);
    try {
      const running = await context.runningTarget(workspaceId);
      if (typeof running !== "string") await context.deps.containers.apps.endOthers(running.target, declared);
    } catch (error) {
      context.log(`Could not end the apps that are no longer declared (${kindOf(error)}).`);
    }
  }

  async waitServices(
    target: ContainerTarget,
    workspaceId: string,
    plan: Pick<EnvironmentPlan, "services" | "unknown">,
    names: readonly string[],
    options?: { verdict?: boolean },
  ): Promise<void> {
    const { context, workflows } = this.#parts;
    const { services } = context.deps.containers;
    if (names.length === 0 || !services) return;
    await workflows.aside(() =>
      services.waitReady({ ...target, workspaceId }, context.servicePlan(plan), names, options),
    );
  }

  /**
   * Whether something of a running sandbox ended with its container, as when Docker restarts. With `neverRan` what was
   * not started in it counts too.
   */
  async owesStart({ plan, workspace }: LoadedPlan, { neverRan = false } = {}): Promise<boolean> {
    const { context } = this.#parts;
    const { apps, services } = context.deps.containers;
    const running = await context.runningTarget(workspace.id);
    if (typeof running === "string") return false;
    const setups = setupUnitNames(plan);
    const present = await context.presentApps(workspace, plan.apps);
    const state = await apps.inspect(running.target, [...present.map(({ name }) => name), ...setups]);
    const isOwed = (unit: UnitState) =>
      startsWithSandbox(unit) && (unit.known ? unit.phase !== "done" : neverRan && !setups.includes(unit.name));
    if ([...state.apps.values()].some(isOwed)) return true;
    const target = { ...running.target, workspaceId: workspace.id };
    return ((await services?.owed(target, context.servicePlan(plan))) ?? []).length > 0;
  }

  /** The plan as apps run with it, or as it was declared when that can't be worked out. */
  async runtimePlanOrDeclared(workspace: SandboxWorkspace, plan: EnvironmentPlan): Promise<RuntimePlan> {
    try {
      return await this.#parts.plans.runtimePlan(workspace, plan);
    } catch {
      return { ...plan, unknown: true }; // A shell without the preview's address is better than none.
    }
  }

  /** Gives a container's shells what its apps know. */
  async writeShells(sandboxId: string, workspace: SandboxWorkspace, target: ContainerTarget, plan: RuntimePlan) {
    const { shellEnv } = this.#parts;
    await shellEnv.profileDomain(target, plan.domain);
    return shellEnv.writeShellEnv(sandboxId, workspace, target, plan);
  }

  /** Starts the apps again that a replaced container had run. */
  async relaunchOwed(sandboxId: string, { workspace, plan }: LoadedPlan, target: ContainerTarget): Promise<void> {
    const { launcher, recreation } = this.#parts;
    const apps = appsNamed(plan, recreation.takeRelaunch(workspace.id));
    if (apps.length > 0) await launcher.launch({ sandboxId, workspace, target, plan, apps, tools: plan.tools });
  }

  /** Does what starts a sandbox, and keeps why it failed for all who look at it later. */
  async starting<Result>(sandboxId: string, start: () => Promise<Result>): Promise<Result> {
    const { context, startFailures, workflows } = this.#parts;
    startFailures.forget(sandboxId);
    try {
      return await workflows.changing(sandboxId, start);
    } catch (error) {
      if (error instanceof SandboxRefused) {
        if (!error.reason) startFailures.keep(sandboxId, error);
        throw error;
      }
      // When Docker ends, what fails first says little of that.
      const { workspace } = context.deps.containers;
      const failure = await workspace.location({ refresh: true }).then(
        () => error,
        (reason) => (reason instanceof DockerUnavailable ? reason : error),
      );
      startFailures.keep(sandboxId, failure);
      throw failure;
    }
  }
}

export function targetOf({ container, endpoint }: ContainerTarget): ContainerTarget {
  return { container, endpoint };
}

export function appsNamed({ apps }: EnvironmentPlan, names: ReadonlySet<string>): PlannedApp[] {
  return apps.filter(({ name }) => names.has(name));
}
