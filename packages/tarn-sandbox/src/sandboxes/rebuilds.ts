/*
 * Restarts a sandbox's container, or replaces it in a rebuild that runs in the background. A
 * rebuild returns an operation id at once, and its record, kept in memory, is updated in place as
 * the work advances, so callers follow it by asking for the status. The work loads the plan,
 * checks the terminals and builds the toolchain first, and only then replaces the container,
 * brings up services, installs tools and launches apps. Failures before the replacement therefore
 * leave the current container in place. Separately, it computes a revision for an app from its
 * source and launch settings.
 */
import { randomUUID } from "node:crypto";
import type { RunHooks } from "./run-hooks.ts";
import type { EngineParts, SandboxSteps } from "./sandbox-steps.ts";
import { sourceRevision } from "./source-revision.ts";

/**
 * The longest error text, in characters, that an operation keeps.
 */
const MAX_ERROR = 500;
const NO_WORKSPACE = "This sandbox has no workspace yet.";
const TERMINAL_AT_WORK =
  "The user runs a program in a terminal of this thread, which a new container would end, so the current one was kept. Go on without a rebuild, or ask them to end that program first.";

export type RestartOutcome = { ok: true } | { ok: false; error: string };

export type Rebuild = {
  operationId: string;
  state: "active" | "completed" | "failed";
  /** The step that it is at, or failed in. */
  progress: string;
  /**
   * Null unless the state is "failed".
   */
  error: string | null;
};

/** What helps a sandbox that is in no good state: another start of its container, or another container. */
export class Rebuilds {
  readonly #parts: EngineParts;
  readonly #steps: SandboxSteps;
  readonly #hooks: Pick<RunHooks, "resetProcesses">;
  /**
   * Keyed by operation id. Finished operations stay, and the map keeps insertion order, which is
   * how the latest one of a sandbox is found.
   */
  readonly #operations = new Map<string, Rebuild & { sandboxId: string }>();

  constructor(parts: EngineParts, steps: SandboxSteps, hooks: Pick<RunHooks, "resetProcesses">) {
    this.#parts = parts;
    this.#steps = steps;
    this.#hooks = hooks;
  }

  /** Ends every process in the container. Files and data stay, and the apps that ran start again. */
  async restart(sandboxId: string): Promise<RestartOutcome> {
    const workspace = this.#parts.context.deps.sandboxes.workspace(sandboxId);
    if (!workspace) return { ok: false, error: NO_WORKSPACE };
    const hasRestarted = await this.#hooks.resetProcesses(workspace.id, { whileBusy: true });
    // Recorded start failures are dropped only after a real restart; when nothing was restarted,
    // or the reset throws, they stay.
    if (hasRestarted) this.#parts.startFailures.forget(sandboxId);
    return hasRestarted ? { ok: true } : { ok: false, error: "workspace container is not running" };
  }

  isActive(sandboxId: string): boolean {
    return this.#activeOf(sandboxId) !== undefined;
  }

  #activeOf(sandboxId: string) {
    return [...this.#operations.values()].find(
      (operation) => operation.sandboxId === sandboxId && operation.state === "active",
    );
  }

  /** Begins a rebuild, or joins the one that goes on. */
  rebuild(sandboxId: string): { operationId: string } {
    // Nothing is awaited between this lookup and storing the new operation, so two requests in a
    // row cannot both begin one. A sandbox thus has at most one active operation.
    const active = this.#activeOf(sandboxId);
    if (active) return { operationId: active.operationId };
    const operation = {
      operationId: randomUUID(),
      sandboxId,
      state: "active" as Rebuild["state"],
      progress: "Waiting for the saved toolchain to build",
      error: null as string | null,
    };
    this.#operations.set(operation.operationId, operation);
    // Not awaited, so the caller gets the id while the work goes on. Both outcomes are handled
    // below, and a failure ends up in the operation instead of an unhandled rejection.
    void this.#parts.modes
      .starting(sandboxId, () => this.#rebuild(operation))
      .then(
        () => {
          operation.progress = "Sandbox provisioned; inspect service and app readiness before verification";
          operation.state = "completed";
        },
        (error) => {
          // The progress is left alone here, so it still names the step that failed. A thrown
          // value that is no error, or one with an empty message, gets the general text.
          operation.error = ((error instanceof Error && error.message) || "The rebuild failed.").slice(0, MAX_ERROR);
          operation.state = "failed";
        },
      )
      .finally(() => this.#parts.context.deps.activity.changed?.(sandboxId));
    return { operationId: operation.operationId };
  }

  /** Without an id, the sandbox's latest. */
  status(sandboxId: string, operationId?: string): Rebuild | null {
    // Filtering by sandbox first means that an id of another sandbox gives null.
    const own = [...this.#operations.values()].filter((operation) => operation.sandboxId === sandboxId);
    const found = operationId === undefined ? own.at(-1) : own.find((one) => one.operationId === operationId);
    if (!found) return null;
    const { state, progress, error } = found;
    // A fresh object without the sandbox id, so a caller holds a snapshot that later progress does
    // not change.
    return { operationId: found.operationId, state, progress, error };
  }

  async #rebuild(operation: Rebuild & { sandboxId: string }): Promise<void> {
    const { context, launcher, modes, reads, recreation, workflows } = this.#parts;
    const { containers, sandboxes, tiers } = context.deps;
    const { sandboxId } = operation;
    // A missing, invalid or unprepared configuration ends the rebuild here, while the old
    // container still exists.
    const loaded = await reads.load(sandboxes.workspace(sandboxId));
    if (loaded.kind === "invalid") throw new Error(`apps.yml cannot be used: ${loaded.message}`);
    if (loaded.kind === "none") throw new Error("This project has no apps.yml to rebuild from.");
    if (loaded.kind === "not-prepared") throw new Error(NO_WORKSPACE);
    // Asked before the build too, so that a rebuild that would be refused does not first wait for
    // the toolchain.
    await this.#assertTerminalsIdle(sandboxId);
    const projectId = context.projectOfWorkspace(loaded.workspace.id);
    // Without image tiers, or for a workspace that has no project, there is no toolchain to build
    // and the rebuild goes straight to the replacement.
    if (tiers && projectId !== null) {
      const location = await containers.workspace.location();
      if (!(await tiers.images.prepare(location, projectId, loaded.plan.tools, { again: true })))
        throw new Error("The toolchain build did not finish; the current workspace container was kept.");
    }

    await workflows.run(sandboxId, async () => {
      // Asked again because the build may have taken long, and a program may have been started in
      // a terminal meanwhile.
      await this.#assertTerminalsIdle(sandboxId);
      await this.#steps.starting(sandboxId, async () => {
        operation.progress = "Preserving workspace and replacing the workspace container";
        // From here on the kept-container promise no longer holds: a later failure marks the
        // operation as failed, but nothing here brings the previous container back.
        await containers.workspace.replace(loaded.workspace.id);
        recreation.forget(loaded.workspace.id);

        operation.progress = "Provisioning the saved configuration";
        const steps = this.#steps;
        // Loads the configuration anew for the new container. The plan from before the replacement
        // served only for the checks and the toolchain, so an edit made during the build is taken
        // up here.
        const current = await steps.loadForChange(sandboxId, { prepare: true });
        const { plan, workspace } = current;
        const target = await steps.ensureForApps(sandboxId, current);
        modes.activated(workspace.id);
        // Services come before the tools and the apps, and each step is awaited, so an error in
        // one keeps the next from starting.
        await steps.ensureServices(target, workspace.id, plan, "all");
        await launcher.installTools(target, plan.tools, true);
        await launcher.launch({
          sandboxId,
          workspace,
          target,
          plan,
          apps: plan.apps,
          setupOnly: plan.setupOnly,
        });
      });
    });
  }

  async #assertTerminalsIdle(sandboxId: string): Promise<void> {
    // The hook is optional; without it no terminal counts as being at work.
    if (await this.#parts.context.deps.activity.terminalsAtWork?.(sandboxId)) throw new Error(TERMINAL_AT_WORK);
  }

  /** Changes when somebody edits the copy, or what the app starts with: its commands, environment and secrets. */
  async sourceRevision(sandboxId: string, appName: string): Promise<string> {
    const { context, plans, reads } = this.#parts;
    const workspace = context.deps.sandboxes.workspace(sandboxId);
    // A configuration that cannot be loaded counts as none, so the revision then rests on the
    // app's name and the workspace folder instead of failing.
    const loaded = await reads.load(workspace).catch(() => null);
    const app = loaded?.kind === "ok" ? loaded.plan.apps.find(({ name }) => name === appName) : undefined;
    let seed: unknown = appName;
    if (loaded?.kind === "ok" && app) {
      const secrets = await plans.secretsForLaunch(sandboxId, loaded.plan);
      // Takes only this app's entry of the secrets, so a change in the environment of another app
      // does not alter the seed.
      seed = [app.name, app.dir, app.setup, app.startup, app.port, app.env, secrets.env[app.name]];
    }
    return sourceRevision(JSON.stringify(seed), workspace?.hostPath ?? null);
  }
}
