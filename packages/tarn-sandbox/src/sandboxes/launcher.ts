import { randomUUID } from "node:crypto";
import { repoSetupUnit } from "#shared/sandbox/unit-names.ts";
import { appEnvScript } from "../adapters/docker/apps/app-env-script.ts";
import type { AppsState, LaunchUnit } from "../adapters/docker/apps/app-records.ts";
import type { ContainerTarget } from "../adapters/docker/runner.ts";
import type { Env } from "../definition/plan/env-layers.ts";
import { launchAppEnv } from "../definition/plan/env-layers.ts";
import type {
  EnvironmentPlan,
  PlannedApp,
  PlannedRepo,
  RuntimePlan,
  SetupUnit,
} from "../definition/plan/environment-plan.ts";
import { uncarriedRepoSetups } from "../definition/plan/environment-plan.ts";
import { appWorkdir, repoKey } from "../definition/plan/workspace-places.ts";
import type { LaunchSecrets, LoadedPlan, SandboxWorkspace } from "./dependencies.ts";
import type { EngineContext } from "./engine-context.ts";
import type { Recreation } from "./recreation.ts";
import { startsWithSandbox } from "./recreation.ts";
import type { RuntimePlans } from "./runtime-plans.ts";
import type { ShellEnv } from "./shell-env.ts";
import type { SandboxWorkflows } from "./workflows.ts";

const SETTLE_POLL_MS = 250;
/** What its startup makes anew, so that nothing old may stay. */
const DEVELOPMENT_COMMAND = /(?:^|[\s:&|;])(?:dev|watch|vite)(?=$|[\s:&|;])/;

export type Launch = {
  sandboxId: string;
  workspace: SandboxWorkspace;
  target: ContainerTarget;
  plan: EnvironmentPlan;
  apps: readonly PlannedApp[];
  /** The tools to install first; null when somebody did. */
  tools?: readonly string[] | null;
  /** Somebody asked for it, so that also those are tried again that could not be installed. */
  isAsked?: boolean;
  /** The presets' files and the runners were just written. */
  synced?: boolean;
  /** Given when the whole sandbox starts. */
  setupOnly?: readonly SetupUnit[];
  /** The repositories whose setups run by themselves. By default those that no unit brings along. */
  repoUnits?: readonly PlannedRepo[];
  /** The apps that begin without what their development server generated before. */
  reset?: readonly string[];
  /** Settles once these services serve or ended. */
  servicesReady?(names: readonly string[]): Promise<void>;
};

type LauncherOptions = {
  context: EngineContext;
  plans: RuntimePlans;
  shellEnv: ShellEnv;
  recreation: Recreation;
  workflows: SandboxWorkflows;
  /** Follows the start, so that views of it stay fresh. */
  watch(sandboxId: string): void;
  settleMs: number;
};

/** The units that run setups and are no apps that start. */
export function setupUnitNames({ setupOnly, repos }: Pick<EnvironmentPlan, "setupOnly" | "repos">): string[] {
  return [
    ...setupOnly.map(({ name }) => name),
    ...repos.filter(({ setup }) => setup.length > 0).map(({ dir }) => repoSetupUnit(dir)),
  ];
}

function repoOf({ repos }: Pick<EnvironmentPlan, "repos">, dir: string | null): PlannedRepo {
  return repos.find((repo) => repo.dir === dir) ?? { dir, setup: [], env: {} };
}

/** Starts apps and setups in a container, as one batch. */
export class Launcher {
  readonly #options: LauncherOptions;

  constructor(options: LauncherOptions) {
    this.#options = options;
  }

  async launch(launch: Launch): Promise<void> {
    const { context, plans, shellEnv, workflows } = this.#options;
    const { log, timed } = context;
    const { plan, sandboxId, servicesReady, target, tools, workspace } = launch;
    const apps = await context.presentApps(workspace, launch.apps);
    const setupOnly = await context.presentApps(workspace, launch.setupOnly ?? []);
    const repoUnits = launch.repoUnits ?? (launch.setupOnly ? uncarriedRepoSetups(plan, [...apps, ...setupOnly]) : []);
    // Shells need their runners also where nothing starts.
    const isEmpty = apps.length + setupOnly.length + repoUnits.length === 0;
    if (isEmpty && launch.synced) return;

    if (tools && !isEmpty) await this.installTools(target, tools, launch.isAsked);
    const runtime = await timed("launch.runtimePlan", () => plans.runtimePlan(workspace, plan));
    await timed("launch.profileDomain", () => shellEnv.profileDomain(target, runtime.domain));
    for (const notice of runtime.notices ?? []) log(notice);
    const secrets = await timed("launch.secrets", () => plans.secretsForLaunch(sandboxId, runtime));

    const services = context.servicePlan(plan).run;
    const ready = sharedReadiness(servicesReady);
    const managed = services.filter((service) => service.managed).map(({ name }) => name);
    if (context.deps.presets?.sync && managed.length > 0) await ready(managed);
    if (!launch.synced) {
      await timed("launch.syncManaged", () => plans.syncManaged(workspace, target, plan, runtime));
      await timed("launch.writeShellEnv", () => shellEnv.writeShellEnv(sandboxId, workspace, target, runtime, secrets));
    }

    if (isEmpty) return;
    const everyService = services.map(({ name }) => name);
    const scripts = new EnvScripts(runtime, secrets);
    const units = [
      ...apps.map((app) => ({
        needs: app.needs ?? everyService,
        unit: {
          ...placeOf(app),
          repoSetup: app.repoSetup,
          startup: app.startup,
          port: app.port,
          resetDevArtifacts:
            launch.reset?.includes(app.name) === true &&
            app.startup.some((command) => DEVELOPMENT_COMMAND.test(command)),
          ...scripts.of(app),
        },
      })),
      ...setupOnly.map((unit) => ({
        needs: unit.needs ?? everyService,
        unit: { ...withoutStart(placeOf(unit)), repoSetup: repoOf(plan, unit.repoDir).setup, ...scripts.of(unit) },
      })),
      ...repoUnits.map(({ dir, setup }) => ({
        needs: everyService,
        unit: {
          ...withoutStart({ name: repoSetupUnit(dir), workdir: appWorkdir(dir), repoDir: dir, setup: [] }),
          repoSetup: setup,
          envScript: "",
          repoEnvScript: scripts.ofRepo(dir),
        },
      })),
    ] satisfies { needs: string[]; unit: LaunchUnit }[];

    const batch = randomUUID();
    const siblings = units.map(({ unit }) => unit.name);
    await timed(`launch.units(${units.length})`, () =>
      Promise.all(
        units.map(async ({ needs, unit }) => {
          await ready(needs);
          if (workflows.wasStopped(unit.name)) return;
          await context.deps.containers.apps.launch(target, { ...unit, batch, siblings });
        }),
      ),
    );
  }

  /**
   * Has the container hold these tools, which a launch does only when it has something to start. Apps start without those
   * that can't be installed.
   */
  async installTools(target: ContainerTarget, tools: readonly string[], again = false): Promise<void> {
    const { context, workflows } = this.#options;
    const { deps, log, timed } = context;
    const { toolchain } = deps.containers;
    if (!toolchain) return;
    const { state } = await timed("launch.toolchain", () =>
      workflows.asideOnceLong((onWork) => toolchain.ensure(target, tools, { again, onWork })),
    );
    if (state === "failed") log("The project’s tools could not be installed before starting its apps.");
  }

  /**
   * Starts what belongs to the sandbox and does not run, and waits a moment for it. With `everything` what was stopped or
   * had failed starts, too. Gives the apps that it started.
   */
  async launchDue(
    sandboxId: string,
    { workspace, plan }: LoadedPlan,
    target: ContainerTarget,
    {
      everything = false,
      onWork,
      tools = null,
    }: {
      everything?: boolean;
      onWork?(work: { setup: boolean }): void;
      tools?: readonly string[] | null;
    } = {},
  ): Promise<PlannedApp[]> {
    const { context, recreation, watch, workflows } = this.#options;
    const names = [...plan.apps.map(({ name }) => name), ...setupUnitNames(plan)];
    const isOwed = recreation.owes(workspace.id);
    let state: AppsState | null = null;
    if (names.length > 0) {
      try {
        state = await context.deps.containers.apps.inspect(target, names);
      } catch (error) {
        if (!isOwed) throw error;
      }
    }
    const owed = recreation.takeRelaunch(workspace.id);
    const isDue = ({ name }: PlannedApp) => {
      const unit = state?.apps.get(name);
      if (workflows.wasStopped(name)) return false;
      if (everything && !unit?.alive) return true;
      return isOwed ? owed.has(name) : startsWithSandbox(unit);
    };
    // One that was cut off left its work undone.
    const isOpen = (name: string) => {
      const unit = state?.apps.get(name);
      return !unit?.alive && unit?.phase !== "done";
    };
    const isRepoDone = (dir: string | null) => state?.repoSetupsDone.has(repoKey(dir)) ?? false;

    const apps = await context.presentApps(workspace, plan.apps.filter(isDue));
    const setupOnly = await context.presentApps(
      workspace,
      plan.setupOnly.filter(({ name }) => isOpen(name)),
    );
    const repoUnits = uncarriedRepoSetups(plan, [...apps, ...setupOnly]).filter(
      ({ dir }) => isOpen(repoSetupUnit(dir)) && !isRepoDone(dir),
    );
    if (apps.length + setupOnly.length + repoUnits.length === 0) return [];

    const needsSetup = ({ name, repoDir, repoSetup, setup }: PlannedApp) =>
      (repoSetup.length > 0 && !isRepoDone(repoDir)) || (setup.length > 0 && !state?.apps.get(name)?.setupDone);
    onWork?.({ setup: setupOnly.length + repoUnits.length > 0 || apps.some(needsSetup) });
    await this.launch({ sandboxId, workspace, target, plan, apps, tools, synced: true, setupOnly, repoUnits });
    await this.#settle(target, apps);
    watch(sandboxId);
    return apps;
  }

  /** Waits a short while, so that a status that follows already tells of a crash or of a port that is open. */
  async #settle(target: ContainerTarget, apps: readonly PlannedApp[]): Promise<void> {
    const { context, settleMs } = this.#options;
    if (settleMs <= 0 || apps.length === 0) return;
    const deadline = context.now() + settleMs;
    const names = apps.map(({ name }) => name);
    // A clock that stands still must not hold it.
    for (let polls = Math.ceil(settleMs / SETTLE_POLL_MS) + 1; polls > 0; polls--) {
      const state = await context.deps.containers.apps.inspect(target, names).catch(() => null);
      if (!state || apps.every((app) => hasSettled(app, state))) return;
      const left = deadline - context.now();
      if (left <= 0) return;
      await context.sleep(Math.min(SETTLE_POLL_MS, left));
    }
  }
}

function hasSettled({ name, port }: PlannedApp, { apps, listening }: AppsState): boolean {
  const unit = apps.get(name);
  if (!unit?.known || !unit.alive || unit.stopped || unit.exitCodes.some((code) => code !== 0)) return true;
  return port !== null && unit.phase === "startup" && listening.has(port);
}

function placeOf({ name, workdir, repoDir, setup }: Pick<SetupUnit, "name" | "workdir" | "repoDir" | "setup">) {
  return { name, workdir, repoDir, setup };
}

function withoutStart<Place extends object>(place: Place) {
  return { ...place, startup: [], port: null, resetDevArtifacts: false };
}

/** Waits once for each set of services, however many units need it. */
function sharedReadiness(servicesReady: Launch["servicesReady"]): (names: readonly string[]) => Promise<void> {
  const waits = new Map<string, Promise<void>>();
  return async (names) => {
    if (!servicesReady) return;
    const key = [...names].sort().join();
    const wait = waits.get(key) ?? servicesReady(names);
    waits.set(key, wait);
    await wait;
  };
}

/** The environments of a launch, as the shell text that sets them. */
export class EnvScripts {
  readonly #plan: RuntimePlan;
  readonly #secrets: LaunchSecrets;

  constructor(plan: RuntimePlan, secrets: LaunchSecrets) {
    this.#plan = plan;
    this.#secrets = secrets;
  }

  /** An app's, over which its saved secrets and then what a preset sets for it win. */
  of({ name, env, repoDir }: Pick<SetupUnit, "name" | "env" | "repoDir">) {
    const { apps, managedAppEnv = {}, secretSourceNotices = [], setupOnly } = this.#plan;
    const planned: Env = [...apps, ...setupOnly].find((unit) => unit.name === name)?.env ?? env;
    const notices = [...secretSourceNotices, ...this.#secrets.notices];
    return {
      envScript: appEnvScript(launchAppEnv(planned, this.#secrets.env[name], managedAppEnv[name]), { notices }).text,
      repoEnvScript: this.ofRepo(repoDir),
    };
  }

  ofRepo(dir: string | null): string {
    return appEnvScript(repoOf(this.#plan, dir).env).text;
  }
}
