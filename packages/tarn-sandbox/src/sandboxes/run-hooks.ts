import type { EnvironmentStatus } from "#ipc/environment.ts";
import type { ContainerTarget } from "../adapters/docker/runner.ts";
import { testDatabaseNames } from "../adapters/docker/runner-files/dotenv-files.ts";
import type {
  EnsuredContainer,
  EnsureHooks,
  EnsureOptions,
} from "../adapters/docker/workspace/workspace-containers.ts";
import type { PlannedApp } from "../definition/plan/environment-plan.ts";
import { kindOf } from "../failure-text.ts";
import type { ToolchainResult } from "../images/tools/sandbox-toolchain.ts";
import type { LoadedEnvironment, LoadedPlan, SandboxWorkspace } from "./dependencies.ts";
import type { OnDemand } from "./on-demand.ts";
import type { AppsBefore } from "./recreation.ts";
import { layoutDiffers } from "./recreation.ts";
import type { EngineParts, SandboxSteps } from "./sandbox-steps.ts";
import { appsNamed, targetOf } from "./sandbox-steps.ts";

const APPS_STATE_DIR = "/run/tarn/apps";

type CopiedWorkspace = Pick<SandboxWorkspace, "id" | "hostPath">;

export type RunInContainer = ContainerTarget & { sandboxId: string; workspace: CopiedWorkspace };

export type ServicesForRun = { started: string[]; failed: { name: string; reason: string }[] };

type Ready = Extract<EnvironmentStatus, { state: "ready" }>;

/** What a run is told of its sandbox's apps. */
export type AppsReport = {
  path: string;
  logsDir: string;
  idle: string[];
  portsPending: boolean;
  services: Pick<Ready["services"][number], "name" | "image" | "kind" | "status" | "host" | "note">[];
  apps: (Pick<Ready["apps"][number], "name" | "dir" | "port" | "status" | "containerUrl" | "hostUrl" | "hmrPort"> & {
    startup: string[];
  })[];
  /** Those that started with the run. */
  launched: Pick<Ready["apps"][number], "name" | "status" | "exitCode">[];
  /** Something of the project has a setup. */
  setup?: true;
  /** Shells have the apps' environments. */
  shellEnv?: true;
  /** The variables that lead test runs to databases of their own. */
  testDatabases?: string[];
  secrets?: NonNullable<Ready["secrets"]>;
  runtime?: "workspace" | "full";
};

/** What runs and terminals ask of a sandbox. Only a container that can't be had stops them. */
export class RunHooks {
  readonly #parts: EngineParts;
  readonly #steps: SandboxSteps;
  readonly #onDemand: Pick<OnDemand, "startInBackground">;
  /** What each workspace's last run was given. */
  readonly #ensured = new Map<string, { container: string; generation: number; found: boolean }>();
  /** Which tools a run found in which container. */
  readonly #tools = new Map<string, { key: string; result: ToolchainResult }>();

  constructor(parts: EngineParts, steps: SandboxSteps, onDemand: Pick<OnDemand, "startInBackground">) {
    this.#parts = parts;
    this.#steps = steps;
    this.#onDemand = onDemand;
  }

  async ensureForRun(workspace: CopiedWorkspace, hooks: EnsureHooks = {}): Promise<EnsuredContainer> {
    const sandboxId = this.#parts.context.deps.sandboxes.sandboxOfWorkspace(workspace.id);
    const ensured = await this.#ensureWithoutApps(workspace, hooks, !this.#steps.terminalsOpen(sandboxId));
    const { action, container, generation } = ensured;
    this.#ensured.set(workspace.id, { container, generation, found: action === "found" });
    return ensured;
  }

  /** The tools with which a run's container starts; none where the run goes on in the one that the thread has. */
  async toolsToStartWith(workspace: CopiedWorkspace): Promise<readonly string[]> {
    const { context } = this.#parts;
    const { containers, sandboxes } = context.deps;
    const loaded = await this.#load(workspace);
    if (loaded?.kind !== "ok") return [];
    const phase = containers.workspace.receipt(workspace.id)?.phase;
    const isThere = phase === "created" || phase === "running";
    const mayReplace = !this.#steps.terminalsOpen(sandboxes.sandboxOfWorkspace(workspace.id));
    const isNew = !isThere || (mayReplace && layoutDiffers(context, workspace.id, loaded.plan));
    return isNew ? loaded.plan.tools : [];
  }

  /** A running container stays as it is: the side question is asked while a run may be at work in it. */
  ensureForAside(workspace: CopiedWorkspace): Promise<EnsuredContainer> {
    return this.#ensureWithoutApps(workspace, {}, false);
  }

  async #ensureWithoutApps(
    workspace: CopiedWorkspace,
    hooks: EnsureHooks,
    mayReplace: boolean,
  ): Promise<EnsuredContainer> {
    const { context, forks, modes, recreation, startFailures } = this.#parts;
    const { containers, sandboxes } = context.deps;
    const sandboxId = sandboxes.sandboxOfWorkspace(workspace.id);
    const loaded = await this.#load(workspace);
    let options: EnsureOptions = {};
    if (loaded?.kind === "ok") {
      options = this.#steps.layout(workspace.id, loaded.plan, mayReplace);
      await recreation.noteRunningBeforeRecreation(workspace.id, loaded.plan, mayReplace);
    } else if (loaded?.kind === "none") {
      // What runs there was declared once, and whoever started it can still stop it.
      options = { ...forks.tierOption(workspace.id, []) };
    }
    const wasRunning = containers.workspace.receipt(workspace.id)?.phase === "running";
    const ensured = await containers.workspace.ensure(workspace, hooks, options);
    if (ensured.action !== "found") {
      if (ensured.action === "started" || !wasRunning) modes.deferred(workspace.id);
      else modes.interrupted(workspace.id);
    }
    if (loaded?.kind === "ok") this.#steps.keepFiles(loaded);
    modes.awake(workspace.id);
    await recreation.afterEnsure(workspace.id, ensured, targetOf(ensured));
    await forks.forked(workspace.id, ensured);
    if (sandboxId !== null) startFailures.forget(sandboxId);
    return ensured;
  }

  /** A running container stays as it is, since a run may be at work in it. */
  async ensureForTerminal(workspace: CopiedWorkspace): Promise<EnsuredContainer> {
    const { context, forks, modes, shellEnv } = this.#parts;
    const { containers, sandboxes } = context.deps;
    const loaded = await this.#load(workspace);
    let options: EnsureOptions = {};
    if (loaded?.kind === "ok") options = this.#steps.layout(workspace.id, loaded.plan, false);
    else if (loaded?.kind === "none") options = { ...forks.tierOption(workspace.id, []) };
    const ensured = await containers.workspace.ensure(workspace, {}, options);
    if (loaded?.kind === "ok") this.#steps.keepFiles(loaded);
    modes.awake(workspace.id);
    await forks.forked(workspace.id, ensured);

    const sandboxId = sandboxes.sandboxOfWorkspace(workspace.id);
    if (loaded?.kind !== "ok" || sandboxId === null) return ensured;
    if (ensured.action !== "found" && modes.mode(workspace.id) === "full") this.#onDemand.startInBackground(sandboxId);
    if (!shellEnv.wasWritten(ensured.container)) {
      const runtime = await this.#steps.runtimePlanOrDeclared(loaded.workspace, loaded.plan);
      await this.#steps.writeShells(sandboxId, loaded.workspace, targetOf(ensured), runtime);
    }
    return ensured;
  }

  /** Gives a run its container back that ended under it, with the tools, services and apps that it had. */
  async reviveForRun(sandboxId: string, workspace: CopiedWorkspace): Promise<void> {
    const ensured = await this.ensureForTerminal(workspace);
    const { action, container, generation } = ensured;
    this.#ensured.set(workspace.id, { container, generation, found: action === "found" });
    await this.toolsForRun({ ...targetOf(ensured), sandboxId, workspace });
  }

  /** Makes sure that the run has the project's tools. It never fails. */
  async toolsForRun(run: RunInContainer, onWork?: () => void): Promise<ToolchainResult> {
    const { context, forks } = this.#parts;
    const { toolchain } = context.deps.containers;
    const loaded = await this.#load(run.workspace);
    if (!toolchain || !loaded || loaded.kind === "invalid" || loaded.kind === "not-prepared") return { state: "none" };
    const tools = loaded.kind === "ok" ? loaded.plan.tools : [];
    const ensured = this.#ensured.get(run.workspace.id);
    const isThisContainer = ensured?.container === run.container;
    const key = JSON.stringify([run.container, ensured?.generation, tools]);
    const confirmed = this.#tools.get(run.workspace.id);
    // The tools that an unreadable file declares are among those that the container has.
    if (loaded.kind === "ok" && loaded.isPartial && isThisContainer && ensured.found)
      return confirmed?.result ?? { state: "none" };
    let result: ToolchainResult;
    if (isThisContainer && ensured.found && confirmed?.key === key) {
      result = confirmed.result;
    } else {
      result = await toolchain.ensure(targetOf(run), tools, onWork ? { onWork } : {});
      if (result.state === "failed" || !isThisContainer) this.#tools.delete(run.workspace.id);
      else
        this.#tools.set(run.workspace.id, {
          key,
          result: result.state === "installed" ? { state: "current", tools: result.tools } : result,
        });
    }
    void forks.kickTier(run.sandboxId, tools);
    return result;
  }

  /** Services and apps start on demand wherever it is kept which sandboxes have them. */
  get #startsWithRun(): boolean {
    return !this.#parts.modes.isKept;
  }

  /** Null when the run has none to wait for. It never fails. */
  async servicesForRun(run: RunInContainer, onWork?: () => void): Promise<ServicesForRun | null> {
    const { context } = this.#parts;
    const { services } = context.deps.containers;
    if (!services || !this.#startsWithRun) return null;
    try {
      const loaded = await this.#load(run.workspace);
      if (!loaded || loaded.kind === "invalid" || loaded.kind === "not-prepared") return null;
      if (loaded.kind === "none") return null;
      const { plan } = loaded;
      const target = targetOf(run);
      const started = await this.#steps.ensureServices(target, run.workspace.id, plan, "all", {
        ...(onWork && { onWork }),
      });
      const servicePlan = context.servicePlan(plan);
      if (servicePlan.run.length === 0) return null;
      try {
        const entries = await services.status({ ...target, workspaceId: run.workspace.id }, servicePlan);
        const failed = entries
          .filter(({ kind, status }) => kind === "container" && ["error", "exited", "stopped"].includes(status))
          .map(({ name, note, status }) => ({
            name,
            reason: note ?? (status === "exited" ? "Its container exited." : "It is not running."),
          }));
        return { started: started.filter((name) => !failed.some((one) => one.name === name)), failed };
      } catch (error) {
        const isTheirs = error instanceof Error && error.name === "ServiceContainerError";
        const reason = isTheirs ? error.message : "Could not read the service’s status.";
        return { started, failed: servicePlan.run.map(({ name }) => ({ name, reason })) };
      }
    } catch (error) {
      context.log(`Could not start the project's services for a run (${kindOf(error)}).`);
      return null;
    }
  }

  /** Tells what the run finds in its sandbox; null when its project declares nothing that runs. It never fails. */
  async forRun(run: RunInContainer, onWork?: (work: { setup: boolean }) => void): Promise<AppsReport | null> {
    const { context, launcher, plans } = this.#parts;
    const { sandboxId } = run;
    const target = targetOf(run);
    try {
      const loaded = await this.#load(run.workspace);
      if (loaded?.kind !== "ok") return null;
      const { plan, workspace } = loaded;
      if (!declaresAnything(plan)) return null;

      const runtime = await this.#steps.runtimePlanOrDeclared(workspace, plan);
      if (this.#startsWithRun) await plans.syncManaged(workspace, target, plan, runtime);
      const written = await this.#steps.writeShells(sandboxId, workspace, target, runtime);
      let launched: PlannedApp[] = [];
      if (this.#startsWithRun) {
        try {
          launched = await launcher.launchDue(sandboxId, loaded, target, onWork ? { onWork } : {});
        } catch (error) {
          context.log(`Could not start the project's apps for a run (${kindOf(error)}).`);
        }
      }
      return await this.#report(loaded, { launched, hasShellEnv: written !== false });
    } catch (error) {
      context.log(`Could not read the project's apps for a run (${kindOf(error)}).`);
      return null;
    }
  }

  /** Tells somebody who works beside a run what there is in its sandbox, and starts nothing. It never fails. */
  async forAside(workspace: CopiedWorkspace): Promise<AppsReport | null> {
    const { context, shellEnv } = this.#parts;
    try {
      const loaded = await this.#load(workspace);
      if (loaded?.kind !== "ok" || !declaresAnything(loaded.plan)) return null;
      const container = context.deps.containers.workspace.receipt(workspace.id)?.receipt.name;
      const hasShellEnv = container !== undefined && shellEnv.wasWritten(container);
      return await this.#report(loaded, { launched: [], hasShellEnv });
    } catch (error) {
      context.log(`Could not read the project's apps beside a run (${kindOf(error)}).`);
      return null;
    }
  }

  async #report(
    loaded: LoadedPlan,
    { launched, hasShellEnv }: { launched: readonly PlannedApp[]; hasShellEnv: boolean },
  ): Promise<AppsReport | null> {
    const { modes, reads } = this.#parts;
    const { plan, workspace } = loaded;
    const status = await reads.statusOf(loaded);
    if (status.state !== "ready") return null;
    const testDatabases = new Set(plan.apps.flatMap(({ env }) => testDatabaseNames(env)));
    const wasLaunched = ({ name }: { name: string }) => launched.some((app) => app.name === name);
    return {
      path: status.path,
      logsDir: APPS_STATE_DIR,
      idle: status.idle,
      portsPending: status.portsPending,
      services: status.services.map(({ name, image, kind, status, host, note }) => ({
        name,
        image,
        kind,
        status,
        host,
        note,
      })),
      apps: status.apps.map(({ name, dir, port, status, containerUrl, hostUrl, hmrPort }) => ({
        name,
        dir,
        port,
        status,
        containerUrl,
        hostUrl,
        hmrPort,
        startup: plan.apps.find((app) => app.name === name)?.startup ?? [],
      })),
      launched: status.apps.filter(wasLaunched).map(({ name, status, exitCode }) => ({ name, status, exitCode })),
      ...((hasSetup(plan) || plan.setupOnly.length > 0) && { setup: true }),
      ...(hasShellEnv && { shellEnv: true }),
      ...(testDatabases.size > 0 && { testDatabases: [...testDatabases] }),
      ...(status.secrets && { secrets: status.secrets }),
      ...(modes.isKept && { runtime: modes.mode(workspace.id) }),
    };
  }

  /** Makes up for what had to wait while somebody worked in the container: new ports, services and apps. It never fails. */
  async sandboxIdle(sandboxId: string): Promise<void> {
    const { context, modes, reads, recreation } = this.#parts;
    const { activity, containers, sandboxes } = context.deps;
    const steps = this.#steps;
    try {
      const workspace = sandboxes.workspace(sandboxId);
      if (!workspace || activity.busy(sandboxId)) return;
      const entry = containers.workspace.receipt(workspace.id);
      if (entry?.phase !== "running") return;
      const loaded = await reads.load(workspace);
      if (loaded.kind !== "ok") return;
      await steps.endUndeclared(workspace.id, loaded.plan);
      // The rest may take another container, which would end the person's terminals.
      if (steps.terminalsOpen(sandboxId)) return;
      if (modes.takeInterrupted(workspace.id)) {
        this.#onDemand.startInBackground(sandboxId);
        return;
      }
      if (!layoutDiffers(context, workspace.id, loaded.plan)) {
        if (modes.isKept && modes.mode(workspace.id) === "full") await this.#bringBack(sandboxId, loaded);
        return;
      }
      const target = await steps.ensureForApps(sandboxId, loaded, { servicesAlongside: false });
      if (modes.mode(workspace.id) === "full" || recreation.owes(workspace.id))
        await steps.ensureServices(target, workspace.id, loaded.plan, "with-sandbox");
      await steps.relaunchOwed(sandboxId, loaded, target);
    } catch (error) {
      context.log(`Could not apply the new app ports after the run (${kindOf(error)}).`);
    }
  }

  /** When Docker ends during a run, the run starts its container again, and nobody the services and apps. */
  async #bringBack(sandboxId: string, loaded: LoadedPlan): Promise<void> {
    if (await this.#steps.owesStart(loaded)) this.#onDemand.startInBackground(sandboxId);
  }

  /**
   * Ends what a stopped run left in the container, and starts the apps again that ran. Gives whether the container was
   * restarted for it, which would end the person's terminals too.
   */
  async resetProcesses(workspaceId: string, { whileBusy = false } = {}): Promise<boolean> {
    const { context, launcher, modes, recreation, shellEnv } = this.#parts;
    const { activity, containers, sandboxes } = context.deps;
    const sandboxId = sandboxes.sandboxOfWorkspace(workspaceId);
    if (!whileBusy && this.#steps.terminalsOpen(sandboxId)) {
      await containers.workspace.endCommands(workspaceId);
      return false;
    }
    const owned = sandboxId === null ? null : sandboxes.workspace(sandboxId);
    const loaded = owned && (await this.#load(owned));
    let before: AppsBefore | null = null;
    if (loaded?.kind === "ok") before = await recreation.appsBefore(workspaceId, loaded.plan);
    // A restart empties the container's memory, where its shells find the apps' environments.
    const container = containers.workspace.receipt(workspaceId)?.receipt.name;
    if (container) shellEnv.forget(container);
    const hasRestarted = await containers.workspace.resetProcesses(workspaceId);
    if (!hasRestarted || sandboxId === null || loaded?.kind !== "ok") return hasRestarted;

    // The run goes on in shells, also where no app starts that would bring their environments back.
    if (whileBusy) await this.refreshShellEnv(sandboxId);
    const { plan, workspace } = loaded;
    const alive = before?.alive ?? [];
    const hasServices = context.servicePlan(plan).run.length > 0 && modes.mode(workspaceId) === "full";
    if ((alive.length === 0 && !hasServices) || (!whileBusy && activity.busy(sandboxId))) return true;
    try {
      const target = await this.#steps.ensureForApps(sandboxId, loaded);
      await this.#steps.ensureServices(target, workspaceId, plan, "with-sandbox");
      const apps = appsNamed(plan, new Set(alive));
      await launcher.launch({ sandboxId, workspace, target, plan, apps, tools: plan.tools });
    } catch (error) {
      context.log(`Could not start the apps again after clearing a cancelled run (${kindOf(error)}).`);
    }
    return true;
  }

  /** Gives the shells of a running container what its apps know now. It never fails. */
  async refreshShellEnv(sandboxId: string): Promise<"written" | "none" | "failed"> {
    const { context, reads, shellEnv } = this.#parts;
    const { containers, sandboxes } = context.deps;
    try {
      const loaded = await reads.load(sandboxes.workspace(sandboxId));
      if (loaded.kind !== "ok" || !containers.shellEnv) return "none";
      const running = await context.runningTarget(loaded.workspace.id);
      if (typeof running === "string") return "none";
      const runtime = await this.#steps.runtimePlanOrDeclared(loaded.workspace, loaded.plan);
      const written = await shellEnv.writeShellEnv(sandboxId, loaded.workspace, running.target, runtime);
      return written === "written" ? "written" : "failed";
    } catch (error) {
      context.log(`Could not write the apps' shell env again (${kindOf(error)}).`);
      return "failed";
    }
  }

  /** What the workspace declares; null when that can't be read, which leaves its container as it is. */
  async #load({ id, hostPath }: CopiedWorkspace): Promise<LoadedEnvironment | null> {
    const { deps } = this.#parts.context;
    const sandboxId = deps.sandboxes.sandboxOfWorkspace(id);
    const stored = sandboxId === null ? null : deps.sandboxes.workspace(sandboxId);
    const workspace: SandboxWorkspace = { id, hostPath, status: "prepared", checkpoint: stored?.checkpoint ?? null };
    return this.#parts.reads.load(workspace).catch(() => null);
  }
}

const hasSetup = ({ repos }: LoadedPlan["plan"]) => repos.some(({ setup }) => setup.length > 0);

function declaresAnything(plan: LoadedPlan["plan"]): boolean {
  const { apps, idle, services } = plan;
  return apps.length + idle.length + services.run.length + services.notRun.length > 0 || hasSetup(plan);
}
