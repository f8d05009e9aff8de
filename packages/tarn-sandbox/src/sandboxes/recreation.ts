import type { CarriedUnit, UnitState } from "../adapters/docker/apps/app-records.ts";
import type { ContainerTarget } from "../adapters/docker/runner.ts";
import type { EnsuredContainer } from "../adapters/docker/workspace/workspace-containers.ts";
import type { EnvironmentPlan } from "../definition/plan/environment-plan.ts";
import { kindOf } from "../failure-text.ts";
import type { EngineContext } from "./engine-context.ts";

/** Which apps ran in a container, and how the others had ended. */
export type AppsBefore = { alive: string[]; kept: CarriedUnit[] };

/** Whether a unit ended only because its container did, or never ran: then it comes back with the sandbox. */
export function startsWithSandbox(unit: UnitState | undefined): boolean {
  return !unit?.known || (!unit.alive && !unit.stopped && unit.exitCodes.length === 0);
}

/** Whether the container publishes other ports than the plan declares. While not all of it is known, nobody can tell. */
export function layoutDiffers(
  context: EngineContext,
  workspaceId: string,
  { ports, unknown }: EnvironmentPlan,
): boolean {
  return !unknown && portList(ports) !== portList(publishedPorts(context, workspaceId));
}

/** Whether the plan declares ports that the container does not publish. */
export function lacksPorts(context: EngineContext, workspaceId: string, { ports }: EnvironmentPlan): boolean {
  const published = publishedPorts(context, workspaceId);
  return ports.some((port) => !published.includes(port));
}

function publishedPorts({ deps }: EngineContext, workspaceId: string): number[] {
  const { ports = [] } = deps.containers.workspace.receipt(workspaceId)?.receipt ?? {};
  return ports.map(({ containerPort }) => containerPort);
}

function portList(ports: readonly number[]): string {
  return [...new Set(ports)].sort((a, b) => a - b).join();
}

/** Carries over what the apps did when their container is replaced: who ran runs again, who had ended stays ended. */
export class Recreation {
  readonly #context: EngineContext;
  /** The apps that a replaced container had run, until they start in the new one. */
  readonly #relaunch = new Map<string, Set<string>>();
  /** What was noted before a container that may then have stayed. */
  readonly #noted = new Map<string, AppsBefore>();

  constructor(context: EngineContext) {
    this.#context = context;
  }

  /** Called before a container may be replaced, while it can still be asked. */
  async noteRunningBeforeRecreation(workspaceId: string, plan: EnvironmentPlan, mayReplace: boolean): Promise<void> {
    const { containers } = this.#context.deps;
    const isRunning = containers.workspace.receipt(workspaceId)?.phase === "running";
    if (!mayReplace || !isRunning || !layoutDiffers(this.#context, workspaceId, plan)) return;
    const before = await this.appsBefore(workspaceId, plan);
    if (before) this.#noted.set(workspaceId, before);
  }

  async appsBefore(workspaceId: string, { apps }: EnvironmentPlan): Promise<AppsBefore | null> {
    const { deps, log, runningTarget } = this.#context;
    try {
      const running = await runningTarget(workspaceId);
      if (typeof running === "string" || apps.length === 0) return null;
      const names = apps.map(({ name }) => name);
      const units = [...(await deps.containers.apps.inspect(running.target, names)).apps.values()];
      return {
        alive: units.filter(({ alive, stopped }) => alive && !stopped).map(({ name }) => name),
        kept: units.filter((unit) => !unit.alive && !startsWithSandbox(unit)),
      };
    } catch (error) {
      log(`Could not read the apps of the workspace container before replacing it (${kindOf(error)}).`);
      return null;
    }
  }

  /** Tells a new container of the apps that had ended in the one before. */
  async afterEnsure(
    workspaceId: string,
    { action }: Pick<EnsuredContainer, "action">,
    target: ContainerTarget,
  ): Promise<void> {
    const noted = this.#noted.get(workspaceId);
    this.#noted.delete(workspaceId);
    // The same container knows by itself what ran in it.
    if (action !== "created" || !noted) return;
    this.#relaunch.set(workspaceId, new Set([...(this.#relaunch.get(workspaceId) ?? []), ...noted.alive]));
    if (noted.kept.length === 0) return;
    try {
      await this.#context.deps.containers.apps.carry(target, noted.kept);
    } catch (error) {
      this.#context.log(`Could not carry the stopped apps into the replaced workspace container (${kindOf(error)}).`);
    }
  }

  /** Whether apps are still to be started again. */
  owes(workspaceId: string): boolean {
    return (this.#relaunch.get(workspaceId)?.size ?? 0) > 0;
  }

  /** Their names. They count as started from now on. */
  takeRelaunch(workspaceId: string): ReadonlySet<string> {
    const owed = this.#relaunch.get(workspaceId);
    this.forget(workspaceId);
    return owed ?? new Set();
  }

  /** The person stopped them. */
  drop(workspaceId: string, names: readonly string[]): void {
    for (const name of names) this.#relaunch.get(workspaceId)?.delete(name);
  }

  forget(workspaceId: string): void {
    this.#relaunch.delete(workspaceId);
  }
}
