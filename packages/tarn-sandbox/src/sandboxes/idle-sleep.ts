import { kindOf, reasonOf } from "../failure-text.ts";
import type { SleepMark } from "./dependencies.ts";
import type { Rebuilds } from "./rebuilds.ts";
import type { RunHooks } from "./run-hooks.ts";
import type { EngineParts } from "./sandbox-steps.ts";

const IDLE_SLEEP_MS = 15 * 60_000;
/** How long somebody who only looks keeps a sandbox awake that nobody uses. */
const VIEWER_KEEPALIVE_MAX_MS = 2 * 60 * 60_000;

/** Stops the sandboxes that nobody uses any more. They wake with whatever starts them. */
export class IdleSleep {
  readonly #parts: EngineParts;
  readonly #rebuilds: Pick<Rebuilds, "isActive">;
  readonly #hooks: Pick<RunHooks, "sandboxIdle">;
  /** When somebody last looked at each sandbox. */
  readonly #seenAt = new Map<string, number>();
  /** How many others are at work in each sandbox. */
  readonly #users = new Map<string, number>();
  /** Nobody could use anything while the machine slept. */
  #wokeAt = 0;

  constructor(parts: EngineParts, rebuilds: Pick<Rebuilds, "isActive">, hooks: Pick<RunHooks, "sandboxIdle">) {
    this.#parts = parts;
    this.#rebuilds = rebuilds;
    this.#hooks = hooks;
  }

  /** The machine slept, and all idle times begin anew. */
  machineWoke(): void {
    this.#wokeAt = this.#parts.context.now();
  }

  /** Keeps the sandbox awake for work that is none of its workflows, such as that of a database's client. */
  async using<Result>(sandboxId: string, work: () => Promise<Result>): Promise<Result> {
    const { workflows } = this.#parts;
    workflows.use(sandboxId);
    this.#users.set(sandboxId, (this.#users.get(sandboxId) ?? 0) + 1);
    try {
      return await work();
    } finally {
      const left = this.#users.get(sandboxId)! - 1;
      if (left > 0) this.#users.set(sandboxId, left);
      else this.#users.delete(sandboxId);
      workflows.use(sandboxId);
    }
  }

  /** Somebody looks at the sandbox, which counts for a while after it was last used. */
  keepAlive(sandboxId: string, now = this.#parts.context.now()): boolean {
    const usedAt = this.#parts.workflows.usedAt(sandboxId);
    if (usedAt === undefined || now - Math.max(usedAt, this.#wokeAt) >= VIEWER_KEEPALIVE_MAX_MS) return false;
    this.#seenAt.set(sandboxId, now);
    return true;
  }

  /** Whether the container must stay up. Whatever can't be found out keeps it so; `queued` asks in a workflow's own turn. */
  isInUse(sandboxId: string, { queued = false } = {}): boolean {
    const { context, modes, workflows } = this.#parts;
    const { activity } = context.deps;
    try {
      return (
        (activity.working ?? activity.busy)(sandboxId) ||
        activity.terminalsOpen(sandboxId) ||
        modes.activations.has(sandboxId) ||
        this.#users.has(sandboxId) ||
        (!queued && workflows.has(sandboxId)) ||
        workflows.isAwaited(sandboxId) ||
        this.#rebuilds.isActive(sandboxId) ||
        (activity.engaged?.(sandboxId) ?? false)
      );
    } catch {
      return true;
    }
  }

  /** Puts to sleep what nobody uses, and names it. It never fails. */
  async sweep(): Promise<string[]> {
    const { context } = this.#parts;
    const { containers, sandboxes } = context.deps;
    const asleep: string[] = [];
    let running: string[];
    try {
      running = containers.workspace.runningWorkspaces();
    } catch {
      return asleep; // The next pass asks again.
    }
    for (const workspaceId of running) {
      try {
        const sandboxId = sandboxes.sandboxOfWorkspace(workspaceId);
        if (sandboxId === null) continue;
        const reason = this.#reasonToSleep(sandboxId);
        if (!reason) await this.#publishPorts(sandboxId);
        // First, since the next look asks the apps itself.
        else if (reason === "idle" && (await this.#isVisited(workspaceId)) && this.keepAlive(sandboxId)) continue;
        else if (reason === "idle" && (await this.#isSettingUp(sandboxId))) this.#parts.workflows.use(sandboxId);
        else if (await this.sleep(sandboxId, reason)) asleep.push(sandboxId);
      } catch (error) {
        context.log(`Could not put an idle sandbox to sleep (${reasonOf(error)}).`);
      }
    }
    return asleep;
  }

  /**
   * An apps file can change while nobody works in the sandbox. Then no run's end brings the new ports. That restarts the
   * apps, so it waits while somebody looks at them.
   */
  async #publishPorts(sandboxId: string): Promise<void> {
    const { context, reads, workflows } = this.#parts;
    const { activity } = context.deps;
    if (activity.busy(sandboxId) || answerOf(activity.viewing, sandboxId) || this.isInUse(sandboxId)) return;
    if (!reads.takeLackOfPorts(sandboxId)) return;
    await workflows.run(sandboxId, () => this.#hooks.sandboxIdle(sandboxId));
    activity.changed?.(sandboxId);
  }

  /** A setup may take longer than anybody stays, and would begin from its start again. */
  async #isSettingUp(sandboxId: string): Promise<boolean> {
    const status = await this.#parts.reads.read(sandboxId);
    if (status.state !== "ready") return false;
    const { apps, setupUnits = [] } = status;
    return (
      apps.some(({ phase, status }) => phase === "setup" && status === "starting") ||
      setupUnits.some(({ running }) => running)
    );
  }

  /** Somebody has an app open in a browser of their own, which Tarnwick does not see. */
  async #isVisited(workspaceId: string): Promise<boolean> {
    const { context } = this.#parts;
    const { containers, options, previews } = context.deps;
    const usedAt = previews?.server.usedAt(`${workspaceId}:`) ?? Number.NEGATIVE_INFINITY;
    if (context.now() - usedAt < (options?.idleSleepMs ?? IDLE_SLEEP_MS)) return true;
    const running = await context.runningTarget(workspaceId);
    if (typeof running === "string") return false;
    const { connected } = await containers.apps.inspect(running.target, []);
    return running.ports.some(({ containerPort }) => connected?.has(containerPort));
  }

  #reasonToSleep(sandboxId: string): SleepMark["reason"] | null {
    const { context, reads, workflows } = this.#parts;
    const { activity, options } = context.deps;
    const now = context.now();
    const usedAt = workflows.usedAt(sandboxId);
    if (usedAt === undefined) {
      // Its idle time begins with the first look at it.
      workflows.use(sandboxId);
      return null;
    }
    if (answerOf(activity.archived, sandboxId)) return "archived";
    const isSeen = answerOf(activity.viewing, sandboxId) && this.keepAlive(sandboxId, now);
    const lastUse = Math.max(usedAt, this.#seenAt.get(sandboxId) ?? 0, this.#wokeAt);
    if (now - lastUse >= (options?.idleSleepMs ?? IDLE_SLEEP_MS)) return "idle";
    if (isSeen && !reads.isWatched(sandboxId)) reads.watch(sandboxId, 0);
    return null;
  }

  /** Stops the sandbox where it stands, with all its data. False when it is in use, or did not run. */
  async sleep(sandboxId: string, reason: SleepMark["reason"]): Promise<boolean> {
    const { context, reads, workflows } = this.#parts;
    const { activity, containers, runtime, sandboxes } = context.deps;
    if (this.isInUse(sandboxId)) return false;
    return workflows.run(sandboxId, () =>
      workflows.changing(sandboxId, async () => {
        const workspace = sandboxes.workspace(sandboxId);
        if (!workspace || this.isInUse(sandboxId, { queued: true })) return false;
        if (!(await containers.workspace.stop(workspace.id))) return false;
        // Has its previews say so.
        await reads
          .read(sandboxId)
          .catch((error) => context.log(`Could not tell previews that a sandbox sleeps (${kindOf(error)}).`));
        try {
          runtime?.sleep(workspace.id, reason, new Date(context.now()).toISOString());
        } catch (error) {
          context.log(`Could not record that a sandbox sleeps (${kindOf(error)}).`);
        }
        reads.forgetSummary(sandboxId);
        context.log(`Put a sandbox to sleep (${reason}).`);
        activity.changed?.(sandboxId);
        return true;
      }),
    );
  }
}

function answerOf(ask: ((sandboxId: string) => boolean) | undefined, sandboxId: string): boolean {
  try {
    return ask?.(sandboxId) ?? false;
  } catch {
    return false;
  }
}
