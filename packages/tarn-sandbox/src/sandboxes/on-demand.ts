import { reasonOf } from "../failure-text.ts";
import type { SandboxWorkspace } from "./dependencies.ts";
import { SandboxRefused } from "./sandbox-refused.ts";
import type { EngineParts, SandboxSteps } from "./sandbox-steps.ts";

/** What starts although it was stopped or had failed. */
type StartOptions = { everything?: boolean; services?: boolean };

/** Starts the services and apps of a sandbox when somebody wants them. Who asks for them does not wait. */
export class OnDemand {
  readonly #parts: EngineParts;
  readonly #steps: SandboxSteps;

  constructor(parts: EngineParts, steps: SandboxSteps) {
    this.#parts = parts;
    this.#steps = steps;
  }

  /**
   * Waits for no start. "ready": nothing is left to be started; "none": there is no copy yet. With `heedsFailure` it
   * starts nothing before the status has told why the last start failed.
   */
  async requestStart(
    sandboxId: string,
    { everything = false, services = everything, heedsFailure = false }: StartOptions & { heedsFailure?: boolean } = {},
  ): Promise<"ready" | "starting" | "none"> {
    const { context, modes, startFailures, workflows } = this.#parts;
    workflows.use(sandboxId);
    if (modes.activations.has(sandboxId)) return "starting";
    const workspace = context.deps.sandboxes.workspace(sandboxId);
    if (workspace?.status !== "prepared") return "none";
    if (heedsFailure && (await startFailures.takeUntold(sandboxId))) return "ready";
    const isRunning = context.deps.containers.workspace.receipt(workspace.id)?.phase === "running";
    const isStarted = isRunning && modes.mode(workspace.id) === "full" && !startFailures.has(sandboxId);
    if (isStarted && !services && !(await this.#owesStart(workspace))) return "ready";
    this.startInBackground(sandboxId, { everything, services });
    return "starting";
  }

  /** Docker may have been restarted since anybody looked, or something could not be started before. */
  async #owesStart(workspace: SandboxWorkspace): Promise<boolean> {
    const { context, reads } = this.#parts;
    try {
      if (await context.deps.containers.workspace.hasStopped(workspace.id)) return true;
      const loaded = await reads.load(workspace);
      return loaded.kind === "ok" && (await this.#steps.owesStart(loaded, { neverRan: true }));
    } catch {
      return false; // The status tells what does not answer.
    }
  }

  /** Finishes what the last controller was starting when it ended. What stands already stays as it is. */
  resumeStarts(): void {
    const { context, modes } = this.#parts;
    const { activity, containers, sandboxes } = context.deps;
    if (!modes.isKept) return;
    for (const workspaceId of containers.workspace.runningWorkspaces()) {
      const sandboxId = sandboxes.sandboxOfWorkspace(workspaceId);
      if (sandboxId === null || activity.archived?.(sandboxId) || activity.abandoned?.(sandboxId)) continue;
      if (modes.mode(workspaceId) === "full") this.startInBackground(sandboxId);
    }
  }

  /** A failure is kept for those who look at the sandbox later. */
  startInBackground(sandboxId: string, { everything = false, services = everything }: StartOptions = {}): void {
    const { context, modes, reads, workflows } = this.#parts;
    if (modes.activations.has(sandboxId)) return;
    const changed = () => context.deps.activity.changed?.(sandboxId);
    const activation = workflows
      .run(sandboxId, () => this.#steps.starting(sandboxId, () => this.#activate(sandboxId, { everything, services })))
      .catch((error) => {
        if (!(error instanceof SandboxRefused))
          context.log(`Could not start the sandbox's services and apps (${reasonOf(error)}).`);
      })
      .finally(() => {
        modes.activations.delete(sandboxId);
        reads.watch(sandboxId, 0);
        changed();
      });
    modes.activations.set(sandboxId, activation);
    changed();
  }

  async #activate(sandboxId: string, { everything, services }: Required<StartOptions>): Promise<void> {
    const { launcher, modes, plans } = this.#parts;
    const steps = this.#steps;
    const loaded = await steps.loadForChange(sandboxId, { prepare: false });
    const { plan, workspace } = loaded;
    const wasFull = modes.mode(workspace.id) === "full";
    const target = await steps.ensureForApps(sandboxId, loaded);
    modes.activated(workspace.id);
    // In a sandbox that had them all, what the person stopped stays so.
    await steps.ensureServices(target, workspace.id, plan, wasFull && !services ? "with-sandbox" : "all");
    const runtime = await steps.runtimePlanOrDeclared(workspace, plan);
    await plans.syncManaged(workspace, target, plan, runtime);
    await steps.writeShells(sandboxId, workspace, target, runtime);
    await launcher.launchDue(sandboxId, loaded, target, { tools: plan.tools, everything });
  }
}
