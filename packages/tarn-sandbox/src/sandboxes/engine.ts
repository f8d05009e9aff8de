import type { EnvironmentStatus, EnvironmentSummary } from "#ipc/environment.ts";
import type { EnsuredContainer, EnsureHooks } from "../adapters/docker/workspace/workspace-containers.ts";
import type { ToolchainResult } from "../images/tools/sandbox-toolchain.ts";
import type { SetupOutcome, SetupTarget } from "./app-control.ts";
import { AppControl } from "./app-control.ts";
import { AppHealth } from "./app-health.ts";
import type { LogRequest } from "./declared-log.ts";
import type { EngineDependencies, LoadedPlan, SandboxWorkspace, SleepMark } from "./dependencies.ts";
import type { EngineContext } from "./engine-context.ts";
import { engineContext } from "./engine-context.ts";
import type { DatabaseContext, StatusOptions } from "./environment-reads.ts";
import { EnvironmentReads } from "./environment-reads.ts";
import { ForkSetup } from "./fork-setup.ts";
import { IdleSleep } from "./idle-sleep.ts";
import { Launcher } from "./launcher.ts";
import { LeftSandboxes } from "./left-sandboxes.ts";
import { OnDemand } from "./on-demand.ts";
import { PreviewRoutes } from "./preview-routes.ts";
import type { Rebuild, RestartOutcome } from "./rebuilds.ts";
import { Rebuilds } from "./rebuilds.ts";
import { Recreation } from "./recreation.ts";
import type { AppsReport, RunInContainer, ServicesForRun } from "./run-hooks.ts";
import { RunHooks } from "./run-hooks.ts";
import { RuntimePlans } from "./runtime-plans.ts";
import { SandboxModes } from "./sandbox-modes.ts";
import { SandboxSteps } from "./sandbox-steps.ts";
import { ShellEnv } from "./shell-env.ts";
import { StartFailures } from "./start-failures.ts";
import { SandboxWorkflows } from "./workflows.ts";

const LAUNCH_SETTLE_MS = 3_000;

/**
 * The live side of every thread's sandbox: its container, services, apps and previews. What changes a sandbox is a
 * workflow, of which one at a time works on it; what reads one waits for none.
 */
export class SandboxEngine {
  readonly #context: EngineContext;
  readonly #workflows: SandboxWorkflows;
  readonly #modes: SandboxModes;
  readonly #reads: EnvironmentReads;
  readonly #steps: SandboxSteps;
  readonly #apps: AppControl;
  readonly #hooks: RunHooks;
  readonly #rebuilds: Rebuilds;
  readonly #onDemand: OnDemand;
  readonly #idleSleep: IdleSleep;
  readonly #left: LeftSandboxes;

  constructor(deps: EngineDependencies) {
    const context = engineContext(deps);
    const workflows = new SandboxWorkflows(context);
    const modes = new SandboxModes(context);
    const routes = new PreviewRoutes({
      context,
      isCurrent: (workspaceId, generation) => workflows.generation(workspaceId) === generation,
    });
    const plans = new RuntimePlans({ context, routes });
    const shellEnv = new ShellEnv({ context, plans });
    const forks = new ForkSetup({ context, shellEnv });
    const recreation = new Recreation(context);
    const startFailures = new StartFailures(context);
    const health = new AppHealth(context);
    const reads = new EnvironmentReads({ context, health, modes, plans, routes, workflows, startFailures });
    const launcher = new Launcher({
      context,
      plans,
      shellEnv,
      recreation,
      workflows,
      watch: (sandboxId) => reads.watch(sandboxId),
      settleMs: Math.max(0, deps.options?.settleMs ?? LAUNCH_SETTLE_MS),
    });
    const parts = { context, forks, launcher, modes, plans, reads, recreation, shellEnv, startFailures, workflows };
    this.#context = context;
    this.#workflows = workflows;
    this.#modes = modes;
    this.#reads = reads;
    this.#steps = new SandboxSteps(parts);
    this.#apps = new AppControl(parts, this.#steps);
    this.#onDemand = new OnDemand(parts, this.#steps);
    this.#hooks = new RunHooks(parts, this.#steps, this.#onDemand);
    this.#rebuilds = new Rebuilds(parts, this.#steps, this.#hooks);
    this.#idleSleep = new IdleSleep(parts, this.#rebuilds, this.#hooks);
    this.#left = new LeftSandboxes(parts, this.#idleSleep);
  }

  /** How a sandbox is, without keeping it awake. */
  read(sandboxId: string, options?: StatusOptions): Promise<EnvironmentStatus> {
    return this.#reads.read(sandboxId, options);
  }

  /** How a sandbox is, for somebody who looks at it. */
  status(sandboxId: string, options?: StatusOptions): Promise<EnvironmentStatus> {
    this.#idleSleep.keepAlive(sandboxId);
    return this.#reads.read(sandboxId, options);
  }

  /** Keeps a sandbox awake while somebody else works in it. */
  using<Result>(sandboxId: string, work: () => Promise<Result>): Promise<Result> {
    return this.#idleSleep.using(sandboxId, work);
  }

  /** How it was when last read. It costs nothing, and never fails. */
  summary(sandboxId: string): EnvironmentSummary {
    return this.#reads.summary(sandboxId);
  }

  logs(sandboxId: string, request: LogRequest): Promise<{ content: string }> {
    return this.#reads.logs(sandboxId, request);
  }

  load(workspace: SandboxWorkspace | null) {
    return this.#reads.load(workspace);
  }

  databaseContext(sandboxId: string): Promise<DatabaseContext | null> {
    return this.#reads.databaseContext(sandboxId);
  }

  managedAppEnv(sandboxId: string): Promise<Record<string, Record<string, string>>> {
    return this.#reads.managedAppEnv(sandboxId);
  }

  /**
   * Starts services and apps in the background; with `everything` also those that were stopped or had failed, with
   * `services` only such services.
   */
  requestStart(
    sandboxId: string,
    options?: { everything?: boolean; services?: boolean; heedsFailure?: boolean },
  ): Promise<"ready" | "starting" | "none"> {
    return this.#onDemand.requestStart(sandboxId, options);
  }

  /** Finishes what the last controller was starting when it ended. */
  resumeStarts(): void {
    this.#onDemand.resumeStarts();
  }

  /** Starts the app, or all of them. */
  start(sandboxId: string, app?: string): Promise<EnvironmentStatus> {
    return this.#starting(sandboxId, () => this.#apps.start(sandboxId, app));
  }

  stop(sandboxId: string, app?: string): Promise<EnvironmentStatus> {
    return this.#changing(sandboxId, () => this.#apps.stop(sandboxId, app));
  }

  restart(sandboxId: string, app?: string): Promise<EnvironmentStatus> {
    return this.#starting(sandboxId, () => this.#apps.restart(sandboxId, app));
  }

  controlService(sandboxId: string, name: string, action: "start" | "stop" | "restart"): Promise<EnvironmentStatus> {
    return this.#changing(sandboxId, () => this.#apps.controlService(sandboxId, name, action));
  }

  /** Runs every setup again. Whoever asks may not wait for it, so that its failure stays to be seen. */
  rerunSetup(sandboxId: string): Promise<EnvironmentStatus> {
    return this.#starting(sandboxId, () => this.#apps.rerunSetup(sandboxId));
  }

  setupTarget(sandboxId: string, target: SetupTarget): Promise<SetupOutcome> {
    return this.#workflows.run(sandboxId, () => this.#apps.setupTarget(sandboxId, target));
  }

  restartSandbox(sandboxId: string): Promise<RestartOutcome> {
    return this.#workflows.run(sandboxId, () => this.#rebuilds.restart(sandboxId));
  }

  rebuildSandbox(sandboxId: string): { operationId: string } {
    return this.#rebuilds.rebuild(sandboxId);
  }

  rebuildStatus(sandboxId: string, operationId?: string): Rebuild | null {
    return this.#rebuilds.status(sandboxId, operationId);
  }

  sourceRevision(sandboxId: string, app: string): Promise<string> {
    return this.#rebuilds.sourceRevision(sandboxId, app);
  }

  /** What is worth waiting for before a run asks for its container. */
  toolsToStartWith(workspace: Pick<SandboxWorkspace, "id" | "hostPath">): Promise<readonly string[]> {
    return this.#hooks.toolsToStartWith(workspace);
  }

  ensureForRun(workspace: Pick<SandboxWorkspace, "id" | "hostPath">, hooks?: EnsureHooks): Promise<EnsuredContainer> {
    return this.#workflows.runForWorkspace(workspace.id, () => this.#hooks.ensureForRun(workspace, hooks));
  }

  ensureForAside(workspace: Pick<SandboxWorkspace, "id" | "hostPath">): Promise<EnsuredContainer> {
    return this.#workflows.runForWorkspace(workspace.id, () => this.#hooks.ensureForAside(workspace));
  }

  ensureForTerminal(workspace: Pick<SandboxWorkspace, "id" | "hostPath">): Promise<EnsuredContainer> {
    return this.#workflows.runForWorkspace(workspace.id, () => this.#hooks.ensureForTerminal(workspace));
  }

  reviveForRun(sandboxId: string, workspace: Pick<SandboxWorkspace, "id" | "hostPath">): Promise<void> {
    return this.#workflows.runForWorkspace(workspace.id, () => this.#hooks.reviveForRun(sandboxId, workspace));
  }

  toolsForRun(run: RunInContainer, onWork?: () => void): Promise<ToolchainResult> {
    return this.#workflows.run(run.sandboxId, () => this.#hooks.toolsForRun(run, onWork));
  }

  servicesForRun(run: RunInContainer, onWork?: () => void): Promise<ServicesForRun | null> {
    return this.#workflows.run(run.sandboxId, () => this.#hooks.servicesForRun(run, onWork));
  }

  forRun(run: RunInContainer, onWork?: (work: { setup: boolean }) => void): Promise<AppsReport | null> {
    return this.#workflows.run(run.sandboxId, () => this.#hooks.forRun(run, onWork));
  }

  forAside(workspace: Pick<SandboxWorkspace, "id" | "hostPath">): Promise<AppsReport | null> {
    return this.#hooks.forAside(workspace);
  }

  /** Nobody works in the sandbox any more. */
  sandboxIdle(sandboxId: string): Promise<void> {
    return this.#workflows.run(sandboxId, () => this.#hooks.sandboxIdle(sandboxId));
  }

  /** Ends what a stopped run left in its container. */
  resetProcesses(workspaceId: string): Promise<boolean> {
    return this.#workflows.runForWorkspace(workspaceId, () => this.#hooks.resetProcesses(workspaceId));
  }

  refreshShellEnv(sandboxId: string): Promise<"written" | "none" | "failed"> {
    return this.#workflows.run(sandboxId, () => this.#hooks.refreshShellEnv(sandboxId));
  }

  /** The same for all sandboxes of a project that run. */
  async refreshProjectShellEnvs(projectId: string): Promise<void> {
    const { deps, projectOfWorkspace } = this.#context;
    const { containers, sandboxes } = deps;
    const copies = containers.workspace.runningWorkspaces().filter((id) => projectOfWorkspace(id) === projectId);
    const running = copies.flatMap((id) => sandboxes.sandboxOfWorkspace(id) ?? []);
    await Promise.all(running.map((sandboxId) => this.refreshShellEnv(sandboxId)));
  }

  /** The machine slept, which is no idle time of its sandboxes. */
  machineWoke(): void {
    this.#idleSleep.machineWoke();
  }

  /** Puts to sleep what nobody uses, and names it. What stays awake gets the ports that it lacks. */
  sweep(): Promise<string[]> {
    return this.#idleSleep.sweep();
  }

  /** Removes the containers of archived threads and removed projects, and gives whether any went. */
  removeLeft(): Promise<boolean> {
    return this.#left.remove();
  }

  sleepSandbox(sandboxId: string, reason: SleepMark["reason"]): Promise<boolean> {
    return this.#idleSleep.sleep(sandboxId, reason);
  }

  async close(): Promise<void> {
    this.#reads.close();
    await this.#context.deps.previews?.server.close();
  }

  async #starting(sandboxId: string, work: () => Promise<LoadedPlan>): Promise<EnvironmentStatus> {
    const started = await this.#modes.starting(sandboxId, () =>
      this.#workflows.run(sandboxId, () => this.#steps.starting(sandboxId, work)),
    );
    return this.#reads.statusOf(started);
  }

  #changing<Result>(sandboxId: string, work: () => Promise<Result>): Promise<Result> {
    return this.#workflows.run(sandboxId, () => this.#workflows.changing(sandboxId, work));
  }
}
