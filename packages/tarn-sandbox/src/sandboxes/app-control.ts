/*
 * Carries out requests to start, stop, restart or set up parts of a sandbox, as ordered runs of
 * steps that other objects perform. A request that launches apps loads the plan, checks the name
 * asked for, gets the container ready, sees to services and then hands the apps to the launcher.
 * Apps still owed a relaunch are added to those picked, so that one launch covers both. Unknown
 * names throw `SandboxRefused`, except in `setupTarget`, which returns its refusals as text.
 */
import type { EnvironmentStatus } from "#ipc/environment.ts";
import { repoSetupUnit } from "#shared/sandbox/unit-names.ts";
import type { SetupStep } from "../adapters/docker/apps/app-records.ts";
import type { ContainerTarget } from "../adapters/docker/runner.ts";
import type { EnvironmentPlan, PlannedApp } from "../definition/plan/environment-plan.ts";
import { appWorkdir, repoKey } from "../definition/plan/workspace-places.ts";
import type { LoadedPlan } from "./dependencies.ts";
import { EnvScripts, setupUnitNames } from "./launcher.ts";
import { SandboxRefused } from "./sandbox-refused.ts";
import type { EngineParts, SandboxSteps } from "./sandbox-steps.ts";
import { appsNamed } from "./sandbox-steps.ts";

/**
 * More lines are read than shown, because markers and blank lines among these 20 are dropped
 * before the last 8 are kept.
 */
const FAILURE_LOG_LINES = 20;
const SHOWN_LOG_LINES = 8;
const SHOWN_LOG_CHARACTERS = 600;

/**
 * `repo` takes "" or "." for the workspace root. `includeRepo` matters only when an app is given
 * and no `repo`, since a repository that is named wins over the app's own.
 */
export type SetupTarget = { repo?: string | undefined; app?: string | undefined; includeRepo?: boolean | undefined };
export type SetupOutcome = ({ ok: true } | { ok: false; error: string }) & {
  /** Somebody stopped the app meanwhile. */
  wasStopped?: true;
};

/** Starts and stops apps, services and setups on request. Each of these is a workflow of its own. */
export class AppControl {
  readonly #parts: EngineParts;
  readonly #steps: SandboxSteps;

  constructor(parts: EngineParts, steps: SandboxSteps) {
    this.#parts = parts;
    this.#steps = steps;
  }

  /** Starts the app, or all. Those that run are left as they are. */
  async start(sandboxId: string, app: string | undefined): Promise<LoadedPlan> {
    // Services start while the launch is already under way, and an app that needs some waits for
    // just those through `servicesReady`.
    const { context, launcher, modes, reads, recreation, workflows } = this.#parts;
    const steps = this.#steps;
    const loaded = await steps.loadForChange(sandboxId, { prepare: true });
    const { plan, workspace } = loaded;
    // Picked before the container is made ready, so that a wrong name is refused without creating
    // one.
    const picked = pick(plan, app);
    const target = await steps.ensureForApps(sandboxId, loaded, { servicesInBackground: true });
    modes.activated(workspace.id);
    // When web is asked for and plain is owed a relaunch, both go into this launch.
    const apps = withOwed(plan, picked, recreation.takeRelaunch(workspace.id));

    // Not awaited here, or the launch could not begin until the services had started. The promise
    // is awaited after it.
    const started = context.timed("start.servicesStarted", () => steps.beginServices(target, workspace.id, plan));
    let hasWaited = false;
    await launcher.launch({
      sandboxId,
      workspace,
      target,
      plan,
      apps,
      tools: plan.tools,
      isAsked: true,
      ...resetOf(plan, app),
      async servicesReady(names) {
        // Set before the wait, so that it records the launcher's asking and not the result.
        hasWaited = true;
        await context.timed(`start.servicesReady(${names.join()})`, () =>
          steps.waitServices(target, workspace.id, plan, names),
        );
      },
    });
    // A failure to start the services reaches the caller here, even when no app waited for them.
    await workflows.aside(() => started);
    // If no app asked for a service, nobody has waited for any yet. Then all that run here are
    // waited for, and this time with a verdict.
    if (!hasWaited) {
      const names = context.servicePlan(plan).run.map(({ name }) => name);
      await steps.waitServices(target, workspace.id, plan, names, { verdict: true });
    }
    reads.watch(sandboxId);
    return loaded;
  }

  /**
   * Needs no usable apps.yml: when it is absent or invalid, units are stopped by name alone.
   * Otherwise the plan supplies names and ports, and stopping everything takes in the setup units
   * too.
   */
  async stop(sandboxId: string, app: string | undefined): Promise<EnvironmentStatus> {
    const { context, reads, recreation, workflows } = this.#parts;
    const current = context.deps.sandboxes.workspace(sandboxId);
    const { kind } = await reads.load(current);
    if (current && (kind === "none" || kind === "invalid")) {
      await this.#stopUndeclared(current.id, app);
      return reads.read(sandboxId);
    }
    const loaded = await this.#steps.loadForChange(sandboxId, { prepare: false });
    const { plan, workspace } = loaded;
    const picked = pick(plan, app);
    const names = picked.map(({ name }) => name);
    // Noted before the units are stopped, so that a setup cut short by this finds its app marked
    // when `setupTarget` asks `wasStopped`.
    workflows.stopped(app === undefined ? [...names, ...setupUnitNames(plan)] : names);
    const running = await context.runningTarget(workspace.id);
    // A string here means there is no running container to act on. Then nothing needs stopping,
    // but the debts below are still dropped.
    if (typeof running !== "string") {
      await this.#stopUnits(running.target, plan, picked, app === undefined);
      // A setup has the saved secrets taken out of the dotenv files until it ends.
      const runtime = await this.#steps.runtimePlanOrDeclared(workspace, plan);
      await this.#steps.writeShells(sandboxId, workspace, running.target, runtime);
    }
    // Otherwise an app stopped on purpose would come back with the next launch that takes in what
    // is owed.
    recreation.drop(workspace.id, names);
    return reads.statusOf(loaded);
  }

  /** What was started once can be stopped, whatever became of the file that declared it. */
  async #stopUndeclared(workspaceId: string, app: string | undefined): Promise<void> {
    const { context } = this.#parts;
    const { apps } = context.deps.containers;
    const running = await context.runningTarget(workspaceId);
    if (typeof running === "string") return;
    // The empty list names nothing to keep, so without an app every unit ends. Ports are left
    // empty below, as there is no plan to tell them.
    if (app === undefined) await apps.endOthers(running.target, []);
    else await apps.stop(running.target, [app], []);
  }

  /**
   * Unlike `start`, this stops the picked apps first and finishes with the services before it
   * launches, so the launcher gets no `servicesReady`.
   */
  async restart(sandboxId: string, app: string | undefined): Promise<LoadedPlan> {
    const { launcher, modes, reads, recreation } = this.#parts;
    const steps = this.#steps;
    const loaded = await steps.loadForChange(sandboxId, { prepare: true });
    const { plan, workspace } = loaded;
    const picked = pick(plan, app);
    const target = await steps.ensureForApps(sandboxId, loaded);
    modes.activated(workspace.id);
    // Comes after the container is made ready, since the units are stopped in that target, and
    // before the launch, which would otherwise meet the old ones.
    await this.#stopUnits(target, plan, picked, app === undefined);
    const apps = withOwed(plan, picked, recreation.takeRelaunch(workspace.id));
    await steps.ensureServices(target, workspace.id, plan, "with-sandbox");
    await launcher.launch({
      sandboxId,
      workspace,
      target,
      plan,
      apps,
      tools: plan.tools,
      isAsked: true,
      ...resetOf(plan, app),
    });
    reads.watch(sandboxId);
    return loaded;
  }

  /** Runs every setup again, and then starts everything. What is no longer declared ends. */
  async rerunSetup(sandboxId: string): Promise<LoadedPlan> {
    const { context, launcher, modes, reads, recreation } = this.#parts;
    const steps = this.#steps;
    const loaded = await steps.loadForChange(sandboxId, { prepare: true });
    const { plan, workspace } = loaded;
    const target = await steps.ensureForApps(sandboxId, loaded);
    modes.activated(workspace.id);
    await steps.ensureServices(target, workspace.id, plan, "all");
    await steps.endUndeclared(workspace.id, plan);
    // Setup units are stopped as well, and before their state is cleared below, so that none is
    // still running while that happens.
    await this.#stopUnits(target, plan, plan.apps, true);
    const apps = plan.apps.map(({ name }) => name);
    // Without this the launch could take the earlier setups as done. Apps and repositories are
    // both named, since each has a setup of its own.
    await context.deps.containers.apps.clearSetup(target, [...apps, ...setupUnitNames(plan)], true);
    // Every app of the plan is launched below, so no separate relaunch is owed any more.
    recreation.forget(workspace.id);
    // Done here and not through `launch`, which gets no `tools` below, so that new tools arrive
    // even when the plan has no app to launch.
    await launcher.installTools(target, plan.tools, true);
    await launcher.launch({
      sandboxId,
      workspace,
      target,
      plan,
      apps: plan.apps,
      setupOnly: plan.setupOnly,
      reset: apps,
    });
    reads.watch(sandboxId);
    return loaded;
  }

  /**
   * Finds the service among those that run here, then stops it, restarts it or starts it alone. A
   * service that is declared but not run here is refused with its reason, an undeclared one with
   * its name.
   */
  async controlService(
    sandboxId: string,
    name: string,
    action: "start" | "stop" | "restart",
  ): Promise<EnvironmentStatus> {
    const { context, modes, plans, reads, startFailures, workflows } = this.#parts;
    const { services } = context.deps.containers;
    const steps = this.#steps;
    // A stop prepares nothing: without a workspace there is nothing to stop, and the request is
    // refused.
    const loaded = await steps.loadForChange(sandboxId, { prepare: action !== "stop" });
    const { plan, workspace } = loaded;
    const servicePlan = context.servicePlan(plan);
    const service = servicePlan.run.find((candidate) => candidate.name === name);
    if (!service || !services) {
      const refused = servicePlan.notRun.find((candidate) => candidate.name === name);
      throw new SandboxRefused(
        refused ? `${name} is not run here: ${refused.reason}` : `apps.yml declares no service named ${name}.`,
      );
    }
    if (action === "stop") {
      const running = await context.runningTarget(workspace.id);
      // With no container running the service counts as stopped already, and the status is
      // returned as usual.
      if (typeof running !== "string")
        await services.stop({ ...running.target, workspaceId: workspace.id }, servicePlan, [name]);
      return reads.statusOf(loaded);
    }

    const target = await steps.ensureForApps(sandboxId, loaded, { servicesAlongside: false });
    startFailures.forget(sandboxId);
    modes.activated(workspace.id);
    const serviceTarget = { ...target, workspaceId: workspace.id };
    if (action === "restart") await workflows.aside(() => services.restart(serviceTarget, servicePlan, [name]));
    else await steps.ensureServices(target, workspace.id, plan, "all", { names: [name] });
    if (service.managed) await plans.syncManaged(workspace, target, plan);
    // This request launches no apps itself, so those owed a relaunch are seen to here.
    await steps.relaunchOwed(sandboxId, loaded, target);
    return reads.statusOf(loaded);
  }

  /** Runs one repository's or one app's setup now, and starts nothing. */
  async setupTarget(sandboxId: string, { repo, app, includeRepo }: SetupTarget): Promise<SetupOutcome> {
    const { context, reads, workflows } = this.#parts;
    // Loaded without preparing anything, so each state that offers no plan turns into a refusal of
    // its own.
    const loaded = await reads.load(context.deps.sandboxes.workspace(sandboxId));
    if (loaded.kind === "invalid") return refused(`apps.yml cannot be used: ${loaded.message}`);
    if (loaded.kind === "none") return refused("This project has no apps.yml, so there is no setup to run.");
    if (loaded.kind === "not-prepared") return refused("This sandbox has no workspace yet.");
    const { plan, workspace } = loaded;

    // Both spellings of the root become null, as the plan has it. An absent `repo` stays undefined
    // and so is not mistaken for the root.
    const dir = repo === "" || repo === "." ? null : repo;
    const named = repo === undefined ? undefined : plan.repos.find((candidate) => candidate.dir === dir);
    if (repo !== undefined && !named) {
      const dirs = plan.repos.map((candidate) => repoKey(candidate.dir));
      // The joined keys equal "." only when the root is the sole repository. With a second one in
      // `api` they would be ".,api", and the other message lists both.
      return refused(
        dirs.join() === "."
          ? `This sandbox has one repository, at the workspace root: use repo "." (not ${repo}).`
          : `unknown repository: ${repo} (this project's are ${dirs.join(", ")})`,
      );
    }
    const running = await context.runningTarget(workspace.id);
    if (typeof running === "string") return refused("workspace container is not running");
    // Units that have a setup but are never started count too, so they can be set up by name.
    const unit = [...plan.apps, ...plan.setupOnly].find(({ name }) => name === app);
    if (app !== undefined && !unit) return refused(`unknown app: ${app}`);
    // An app whose condition is not met is known but not present, and gets a different answer from
    // an unknown one.
    if (unit && (await context.presentApps(workspace, [unit])).length === 0)
      return refused(`app is not available in this workspace: ${app}`);
    const owner = unit && includeRepo ? plan.repos.find((candidate) => candidate.dir === unit.repoDir) : undefined;
    const repository = named ?? owner;
    const setsUpRepo = repository !== undefined && repository.setup.length > 0;
    const setsUpApp = unit !== undefined && unit.setup.length > 0;
    // Passes if either has commands. For an app without setup, `includeRepo` can still leave the
    // repository's step to run.
    if (!setsUpRepo && !setsUpApp) return refused("no setup commands are defined for this target");

    const runtime = await this.#parts.plans.runtimePlan(workspace, plan);
    const scripts = new EnvScripts(runtime, await this.#parts.plans.secretsForLaunch(sandboxId, runtime));
    // Filled in the order they must run: the repository's step first, then the app's.
    const steps: { what: string; step: SetupStep }[] = [];
    if (setsUpRepo)
      steps.push({
        what: repository.dir === null ? "repo setup" : `repo setup in ${repository.dir}`,
        step: {
          kind: "repo",
          unit: repoSetupUnit(repository.dir),
          repoDir: repository.dir,
          workdir: appWorkdir(repository.dir),
          commands: repository.setup,
          envScript: scripts.ofRepo(repository.dir),
        },
      });
    if (setsUpApp)
      steps.push({
        what: `${unit.name}'s setup`,
        step: {
          kind: "app",
          unit: unit.name,
          repoDir: unit.repoDir,
          workdir: unit.workdir,
          commands: unit.setup,
          envScript: scripts.of(unit).envScript,
        },
      });
    // Asked anew after the steps have run, so a stop in the meantime shows on failure and success
    // alike. A request without an app never carries the mark.
    const outcome = (result: SetupOutcome): SetupOutcome => ({
      ...result,
      ...(unit && workflows.wasStopped(unit.name) && { wasStopped: true }),
    });
    // The first failure ends the run, so an app's setup does not follow a repository setup that
    // failed.
    for (const { what, step } of steps) {
      const exitCode = await workflows.aside(() => context.deps.containers.apps.runSetup(running.target, step));
      if (exitCode !== 0)
        return outcome(refused(`${what} failed (exit ${exitCode})${await this.#lastLines(running.target, step)}`));
    }
    return outcome({ ok: true });
  }

  /**
   * Gives the end of the setup's log as a suffix for the error, or nothing. For the lines
   * "resolving" and "no such package" it gives ": resolving | no such package".
   */
  async #lastLines(target: ContainerTarget, { unit }: SetupStep): Promise<string> {
    const { apps } = this.#parts.context.deps.containers;
    // An unreadable log must not hide the exit code, so it counts as empty.
    const log = await apps.logTail(target, unit, "setup", FAILURE_LOG_LINES).catch(() => "");
    const lines = log.split("\n").filter((line) => line.trim() && !line.startsWith("@@TWK_"));
    if (lines.length === 0) return "";
    // Cut from the front both times, since the last words of a failed command tell the most.
    return `: ${lines.slice(-SHOWN_LOG_LINES).join(" | ").slice(-SHOWN_LOG_CHARACTERS)}`;
  }

  async #stopUnits(
    target: ContainerTarget,
    plan: EnvironmentPlan,
    apps: readonly PlannedApp[],
    withSetups: boolean,
  ): Promise<void> {
    const names = [...apps.map(({ name }) => name), ...(withSetups ? setupUnitNames(plan) : [])];
    // An app without a port adds nothing, so ports 3000 and null give just [3000].
    const ports = apps.flatMap(({ port }) => port ?? []);
    await this.#parts.context.deps.containers.apps.stop(target, names, ports);
  }
}

/** The apps that a request is about. */
function pick({ apps, idle }: EnvironmentPlan, name: string | undefined): PlannedApp[] {
  // A copy, so that the caller's list is not the plan's own.
  if (name === undefined) return [...apps];
  const app = apps.find((candidate) => candidate.name === name);
  if (app) return [app];
  // Both cases carry the same code, and only the text tells an app that has nothing to start from
  // one that is not declared.
  throw new SandboxRefused(
    idle.includes(name)
      ? `${name} has no startup command in apps.yml, so there is nothing to start.`
      : `apps.yml declares no app named ${name}.`,
    "no-such-app",
  );
}

/**
 * The set holds a name once even if it was both picked and owed, so no app is asked for twice.
 */
function withOwed(plan: EnvironmentPlan, picked: readonly PlannedApp[], owed: ReadonlySet<string>): PlannedApp[] {
  return appsNamed(plan, new Set([...picked.map(({ name }) => name), ...owed]));
}

/** Whoever starts everything runs the setups of what does not start too; whoever starts one app wants it fresh. */
function resetOf({ setupOnly }: LoadedPlan["plan"], app: string | undefined) {
  return app === undefined ? { setupOnly } : { reset: [app] };
}

function refused(error: string): SetupOutcome {
  return { ok: false, error };
}
