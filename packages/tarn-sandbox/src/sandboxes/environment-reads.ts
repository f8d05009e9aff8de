/*
 * Turns the apps file, the state of the containers and the last failed start into one status for a
 * sandbox. `read` settles the cases without a usable plan, and `statusOf` asks for apps and
 * services, brings the preview routes in line and remembers a short summary. `summary` answers
 * from that memory, and sets off a background `watch` when the memory no longer fits a running
 * container. A workflow generation taken at the beginning of a status keeps a slow read from
 * overwriting the summary after a start or stop.
 */
import type { EnvironmentApp, EnvironmentService, EnvironmentStatus, EnvironmentSummary } from "#ipc/environment.ts";
import { ENVIRONMENT_LIMITS as LIMITS } from "#shared/sandbox/environment-limits.ts";
import { NO_COPY } from "#shared/workspace/no-copy.ts";
import type { AppsState, UnitState } from "../adapters/docker/apps/app-records.ts";
import { AppRunnerError } from "../adapters/docker/apps/app-records.ts";
import { DockerUnavailable } from "../adapters/docker/docker-program.ts";
import type { ContainerTarget } from "../adapters/docker/runner.ts";
import { ServiceContainerError } from "../adapters/docker/services/service-records.ts";
import { refusedService } from "../adapters/docker/services/service-standing.ts";
import type { ServiceConfig } from "../definition/apps-config.ts";
import type { AppHealth } from "./app-health.ts";
import type { LogRequest } from "./declared-log.ts";
import { declaredLog } from "./declared-log.ts";
import type { LoadedEnvironment, LoadedPlan, SandboxWorkspace } from "./dependencies.ts";
import type { EngineContext, RunningTarget } from "./engine-context.ts";
import { setupUnitNames } from "./launcher.ts";
import { loadEnvironment } from "./load-environment.ts";
import type { PreviewRoutes } from "./preview-routes.ts";
import { readyStatus } from "./ready-status.ts";
import { lacksPorts } from "./recreation.ts";
import type { RuntimePlans } from "./runtime-plans.ts";
import type { SandboxModes } from "./sandbox-modes.ts";
import { SandboxRefused } from "./sandbox-refused.ts";
import type { StartFailures } from "./start-failures.ts";
import type { SandboxWorkflows } from "./workflows.ts";

const NO_PREVIEW_SERVER =
  "Without Caddy you can see this app, but not point at things in it, and agents cannot use its pages. Install it with `brew install caddy`, then quit Tarnwick and open it again.";

const NOT_SERVED =
  "The preview server does not run, so you can see apps at their ports, but not point at things in them, and agents cannot use their pages:";

const BRINGUP_POLL_MS = 2_000;
/**
 * At one read every 2 seconds this allows about 90 reads, fewer when the reads themselves take
 * long.
 */
const BRINGUP_WATCH_MS = 3 * 60_000;

export type StatusOptions = {
  /**
   * Absent or 0 means that no logs of apps or setups are fetched.
   */
  logLines?: number | undefined;
  /** Leaves out that the last start failed, for those who are about to try again. */
  afresh?: boolean;
};

/** What the database browser needs to reach a sandbox's databases. */
export type DatabaseContext = {
  /**
   * The workspace's path on the host, not one inside the container.
   */
  root: string;
  /** Null while the container does not run. */
  target: ContainerTarget | null;
  /**
   * Empty when there is no usable plan or it declares no databases.
   */
  services: readonly ServiceConfig[];
  /** Asks Docker which of the services run. */
  live(): Promise<ReadonlyMap<string, "ready" | "stopped">>;
};

type EnvironmentReadsOptions = {
  context: EngineContext;
  health: AppHealth;
  modes: SandboxModes;
  plans: RuntimePlans;
  routes: PreviewRoutes;
  workflows: SandboxWorkflows;
  startFailures: StartFailures;
};

/** Everything that tells how a sandbox is. Nothing here starts anything, or waits for a workflow. */
export class EnvironmentReads {
  readonly #options: EnvironmentReadsOptions;
  /**
   * Keyed by sandbox id, as are the lacking ports and the watched ones; the endings of apps are
   * keyed by workspace id.
   */
  readonly #summaries = new Map<string, EnvironmentSummary>();
  /** The running sandboxes that were seen to lack ports. */
  readonly #lackPorts = new Set<string>();
  /** How apps had ended in containers that do not run, which nothing changes any more. */
  readonly #ended = new Map<string, Promise<ReadonlyMap<string, UnitState>>>();
  /** The sandboxes whose start is being followed. */
  readonly #watched = new Set<string>();
  #isClosed = false;

  constructor(options: EnvironmentReadsOptions) {
    this.#options = options;
  }

  /**
   * Ends each follow at its next waking. A read that is already under way still finishes and may
   * store its summary.
   */
  close(): void {
    this.#isClosed = true;
  }

  load(workspace: SandboxWorkspace | null): Promise<LoadedEnvironment> {
    const { context, plans } = this.#options;
    return loadEnvironment(context, plans, workspace);
  }

  /**
   * The order of the checks decides what is told: no apps file first, then a kept failure, then an
   * unprepared or invalid environment, and the live status last.
   */
  async read(sandboxId: string, { afresh = false, logLines }: StatusOptions = {}): Promise<EnvironmentStatus> {
    const { context, startFailures } = this.#options;
    const workspace = context.deps.sandboxes.workspace(sandboxId);
    const loaded = await this.load(workspace);
    // Without a plan there is nothing to bring the preview routes in line with, so the hosts would
    // stay registered if they were not released here.
    if (workspace && (loaded.kind === "none" || loaded.kind === "invalid")) await this.releasePreviews(workspace.id);
    if (loaded.kind === "none") {
      // With the apps file gone, an old failure would come back as soon as a new file appeared.
      startFailures.forget(sandboxId);
      return { state: "none", ...(loaded.message && { message: loaded.message.slice(0, LIMITS.message) }) };
    }
    // Asking afresh skips the failure but leaves it stored, so the next plain read can tell it
    // again.
    const failure = afresh ? null : await startFailures.read(sandboxId);
    if (failure !== null) return unavailable(loaded.kind === "ok" ? loaded.path : "", failure);
    if (loaded.kind === "not-prepared")
      return {
        state: "not-prepared",
        message: NO_COPY,
      };
    if (loaded.kind === "invalid")
      return {
        state: "invalid",
        path: loaded.path?.slice(0, LIMITS.appsFilePath) ?? null,
        message: loaded.message.slice(0, LIMITS.invalidMessage),
      };
    return this.statusOf(loaded, { logLines });
  }

  /** The status of a sandbox whose apps files are in order. */
  async statusOf(loaded: LoadedPlan, options: { logLines?: number | undefined } = {}): Promise<EnvironmentStatus> {
    // Answers with a status for failures of Docker, the apps or the services, instead of throwing
    // them. Apps and services are asked side by side, then the routes are reconciled, and the
    // summary is stored last.
    const { workspace, path, plan } = loaded;
    const { logLines } = options;
    const { context, health, modes, plans, routes, workflows } = this.#options;
    const { apps: units, services, workspace: containers } = context.deps.containers;
    // Taken before the first wait, so that a start or stop during any of the steps below shows as
    // a different number at the end.
    const generation = workflows.generation(workspace.id);

    let running: RunningTarget;
    try {
      running = await context.runningTarget(workspace.id);
    } catch (error) {
      const isDockers = error instanceof DockerUnavailable;
      return unavailable(path, isDockers ? error.message : "Docker is not reachable. Start Docker, then check again.");
    }
    // `running` is either a word, such as "none" or "stopped", or an object with the target and
    // its ports. A null target stands for both words from here on.
    const target = typeof running === "string" ? null : running.target;
    // A stopped container has no live ports to report, so those in its receipt are used, or none
    // if it has no receipt.
    const ports = typeof running === "string" ? (containers.receipt(workspace.id)?.receipt.ports ?? []) : running.ports;

    const servicePlan = context.servicePlan(plan);
    // Begun here but awaited only after the apps, which saves the time of one question after the
    // other. Without a services adapter, just the services that the plan does not run are listed,
    // as refused.
    const readServices = services
      ? services.status(target && { ...target, workspaceId: workspace.id }, servicePlan, { logLines })
      : Promise.resolve(servicePlan.notRun.map(refusedService));
    // They are read beside the apps, whose failure is told first.
    readServices.catch(() => {});

    const setupNames = setupUnitNames(plan);
    let state: AppsState | null = null;
    if (target) {
      try {
        // Setup units are asked for in the same call as the apps, so both come from one look at
        // the container.
        state = await units.inspect(target, [...plan.apps.map(({ name }) => name), ...setupNames]);
      } catch (error) {
        // Docker may have ended since it was last asked.
        const docker = await containers.location({ refresh: true }).catch((reason) => reason);
        // The catch above turns a rejection into a value, so this check works whether the error
        // was thrown or returned.
        if (docker instanceof DockerUnavailable) return unavailable(path, docker.message);
        // The container ended between the two questions. The status is read from the beginning,
        // with a new generation and the target as it is now. If even this question fails, the
        // container counts as not stopped and the first error is told.
        if (await containers.hasStopped(workspace.id).catch(() => false)) return this.statusOf(loaded, options);
        return unavailable(path, error instanceof AppRunnerError ? error.message : "Could not read the apps’ status.");
      }
    }
    // A running container can give its apps new endings, so the remembered ones must go or they
    // would be shown after the next stop. With no container at all the state stays null.
    if (target) this.#ended.delete(workspace.id);
    else if (running === "stopped") state = await this.#endedApps(loaded);
    // Logs are an extra: if fetching them fails, the list is empty and the status still stands.
    // When none were asked for, the entry gets no `log` key at all.
    const logOf = async (name: string) =>
      logLines && target ? { log: await units.logs(target, name, logLines).catch(() => []) } : {};
    // Setups that were not found, or are not known, are left out rather than shown as ended.
    const setups = setupNames.flatMap((name) => state?.apps.get(name) ?? []).filter(({ known }) => known);
    const setupUnits = await Promise.all(
      setups.map(async ({ name, phase, alive, exitCodes }) => ({
        name,
        phase,
        running: alive,
        exitCode: exitCodes.at(-1) ?? null,
        ...(await logOf(name)),
      })),
    );
    const apps: EnvironmentApp[] = await Promise.all(
      plan.apps.map(async (app) => {
        const container = target?.container ?? null;
        const entry = await health.appStatus({ workspace, app, state, ports, container });
        const unit = state?.apps.get(app.name);
        // The phase is added only for a known unit; for others the key is absent, not null.
        return { ...entry, ...(unit?.known && { phase: unit.phase }), ...(await logOf(app.name)) };
      }),
    );
    try {
      // Comes before the notice is worked out below, which looks at the routes' failure. The
      // generation goes along so that a read overtaken by a stop can be told from a current one.
      await routes.reconcileSite(workspace, plan, ports, apps, generation);
    } catch (error) {
      // The apps keep their addresses on this machine.
      context.log(`Could not register a sandbox's previews: ${error instanceof Error ? error.message : "error"}`);
    }

    let serviceEntries: EnvironmentService[];
    try {
      // A failure of the services surfaces only here, and then replaces the whole status, though
      // the apps were read.
      serviceEntries = await readServices;
    } catch (error) {
      const isTheirs = error instanceof ServiceContainerError;
      return unavailable(path, isTheirs ? error.message : "Could not read the services’ status.");
    }

    // Null when no sandbox belongs to the workspace; the status is still returned, but nothing is
    // remembered for it.
    const sandboxId = context.deps.sandboxes.sandboxOfWorkspace(workspace.id);
    const workspaceContainer = running === "none" || running === "stopped" ? running : "running";
    const asleep = target ? null : modes.asleep(workspace.id);
    const runtime = modes.state(sandboxId, workspace.id);
    // Ports can be lacking only where a container exists, be it running or stopped.
    const portsPending = running !== "none" && lacksPorts(context, workspace.id, plan);
    if (sandboxId !== null) {
      // Only a running container is noted. A later read that finds the ports in order, or the
      // container stopped, takes the note back.
      if (portsPending && target) this.#lackPorts.add(sandboxId);
      else this.#lackPorts.delete(sandboxId);
    }
    const status = readyStatus({
      path,
      plan,
      workspaceContainer,
      portsPending,
      apps,
      services: serviceEntries,
      setupUnits,
      secrets: plans.secretStatus(workspace, plan),
      previewNotice: this.#previewNotice(plan),
      runtime: modes.isKept ? runtime : undefined,
      asleep,
    });
    // What was started or stopped meanwhile has been read since.
    if (sandboxId !== null && workflows.generation(workspace.id) === generation)
      this.#summaries.set(sandboxId, {
        workspaceContainer,
        runtime,
        asleep: asleep !== null,
        apps: status.apps.map(({ name, status }) => ({ name, status })),
      });
    return status;
  }

  /**
   * Keeps the promise and not its result, so that reads at the same moment share one question to
   * Docker.
   */
  async #endedApps({ plan, workspace }: LoadedPlan): Promise<AppsState | null> {
    const { context } = this.#options;
    const names = plan.apps.map(({ name }) => name);
    const key = workspace.id;
    const ended =
      this.#ended.get(key) ??
      context.sleepingTarget(key).then((target) => {
        const { sleeping } = context.deps.containers;
        // Without a target or a reader for sleeping containers the answer is an empty map, which
        // is remembered like any other.
        return target && sleeping ? sleeping.ended(target, names) : new Map<string, UnitState>();
      });
    this.#ended.set(key, ended);
    try {
      // Nothing listens in a container that does not run, so only the endings of the apps are
      // filled in.
      return { apps: await ended, listening: new Map(), repoSetupsDone: new Set() };
    } catch {
      // A rejected promise left in the map would fail each later read in the same way, so it is
      // dropped and the next read asks again.
      this.#ended.delete(key);
      return null; // Without an answer they count as stopped, as all that ended with the container.
    }
  }

  /** What a list of threads shows. Docker is not asked for it. */
  summary(sandboxId: string): EnvironmentSummary {
    // The receipt is the measure: a remembered summary holds only while its container state equals
    // the one derived from it.
    const derived = this.#derivedSummary(sandboxId);
    const known = this.#summaries.get(sandboxId);
    // The runtime may have changed without a new read, so it is taken from the derived summary,
    // while the apps come from memory.
    if (known?.workspaceContainer === derived.workspaceContainer) return { ...known, runtime: derived.runtime };
    if (derived.workspaceContainer !== "running") return derived;
    // The apps are read once, in the background.
    this.watch(sandboxId, 0);
    // Until the background read is done, the last known apps are shown, or none if there were
    // none.
    return { ...derived, apps: known?.apps ?? [] };
  }

  forgetSummary(sandboxId: string): void {
    this.#summaries.delete(sandboxId);
  }

  /** Whether the sandbox was seen to lack ports since this was last asked. */
  takeLackOfPorts(sandboxId: string): boolean {
    // Asking also clears the note, so a second call gives false until another read finds ports
    // lacking.
    return this.#lackPorts.delete(sandboxId);
  }

  #derivedSummary(sandboxId: string): EnvironmentSummary {
    const { context, modes } = this.#options;
    const workspace = context.deps.sandboxes.workspace(sandboxId);
    if (workspace?.status !== "prepared")
      return { workspaceContainer: "none", runtime: "workspace", asleep: false, apps: [] };
    const phase = context.deps.containers.workspace.receipt(workspace.id)?.phase;
    // A receipt in phase "created" gives "stopped", "running" stays as it is, and another phase or
    // no receipt gives "none".
    const workspaceContainer = phase === "running" ? "running" : phase === "created" ? "stopped" : "none";
    return {
      workspaceContainer,
      runtime: modes.state(sandboxId, workspace.id),
      asleep: workspaceContainer !== "running" && modes.asleep(workspace.id) !== null,
      apps: [],
    };
  }

  isWatched(sandboxId: string): boolean {
    return this.#watched.has(sandboxId);
  }

  /** Follows a sandbox while it starts, so that its summary and the views of it are fresh. */
  watch(sandboxId: string, delayMs = BRINGUP_POLL_MS): void {
    // One follow per sandbox. A second call changes nothing, so a delay of 0 does not hasten a
    // follow that is already waiting its 2 seconds.
    if (this.#watched.has(sandboxId)) return;
    this.#watched.add(sandboxId);
    const until = this.#options.context.now() + BRINGUP_WATCH_MS;
    void this.#follow(sandboxId, delayMs, until)
      // It only refreshes: the next read tells what is wrong.
      .catch(() => {})
      .finally(() => this.#watched.delete(sandboxId));
  }

  async #follow(sandboxId: string, delayMs: number, until: number): Promise<void> {
    const { context } = this.#options;
    // Only the first wait uses the caller's delay. With 0 the reads come at once, then 2 seconds
    // after each other, not counting the time they take.
    for (let wait = delayMs; ; wait = BRINGUP_POLL_MS) {
      await context.sleep(wait);
      if (this.#isClosed) return;
      // Has to be taken before the read, which stores a new summary itself. The texts are compared
      // because each read makes a new object, even when nothing changed.
      const before = JSON.stringify(this.#summaries.get(sandboxId) ?? null);
      const status = await this.read(sandboxId);
      // A read that is not ready leaves the old summary in place, so an app could go on showing as
      // up. The derived one replaces it.
      if (status.state !== "ready") this.#summaries.set(sandboxId, this.#derivedSummary(sandboxId));
      if (JSON.stringify(this.#summaries.get(sandboxId) ?? null) !== before) context.deps.activity.changed?.(sandboxId);
      const isStarting =
        status.state === "ready" &&
        (status.runtime === "starting" || status.apps.some((app) => app.status === "starting"));
      // The deadline is looked at after a read, so at least one read is tried and a slow one may
      // run past it.
      if (!isStarting || context.now() >= until) return;
    }
  }

  async logs(sandboxId: string, request: LogRequest): Promise<{ content: string }> {
    const { context } = this.#options;
    // The environment is loaded anew for each request, so the name is held against the apps file
    // as it is now.
    return {
      content: await declaredLog(context, await this.load(context.deps.sandboxes.workspace(sandboxId)), request),
    };
  }

  async databaseContext(sandboxId: string): Promise<DatabaseContext | null> {
    const { context } = this.#options;
    const { services, workspace: containers } = context.deps.containers;
    const workspace = context.deps.sandboxes.workspace(sandboxId);
    if (workspace?.status !== "prepared") return null;
    const loaded = await this.load(workspace);
    // Only an invalid file is refused. Where there is no file, the context is still given, with an
    // empty list of services.
    if (loaded.kind === "invalid") throw new SandboxRefused(loaded.message);
    const running = await context.runningTarget(workspace.id);
    const target = typeof running === "string" ? null : running.target;
    const plan = loaded.kind === "ok" ? loaded.plan : null;
    return {
      root: workspace.hostPath,
      target,
      services: plan?.databaseServices ?? [],
      // Uses the target and plan from when the context was made. If the container did not run
      // then, this keeps giving an empty map, and a new context is needed after a start.
      async live() {
        if (!target || !plan || !services) return new Map();
        const serviceTarget = { ...target, workspaceId: workspace.id };
        try {
          const found = await services.status(serviceTarget, context.servicePlan(plan));
          // "Ready" here means that the database can be asked, so a service whose checks fail is
          // included.
          return new Map(found.map((service) => [service.name, isUp(service) ? "ready" : "stopped"]));
        } catch (error) {
          // The services end with the workspace's container.
          if (await containers.hasStopped(workspace.id).catch(() => false)) return new Map();
          throw error;
        }
      },
    };
  }

  #previewNotice({ apps }: { apps: readonly unknown[] }): string | null {
    const { context, routes } = this.#options;
    const { previews } = context.deps;
    // The routes' failure goes before the server's own notice, and its text is put after the
    // general sentence.
    if (previews && routes.failure !== null) return `${NOT_SERVED} ${routes.failure}`;
    if (previews) return previews.server.notice;
    // With no preview server set up, the hint to install one is given only when the plan has apps
    // to show.
    return apps.length > 0 ? NO_PREVIEW_SERVER : null;
  }

  /** The variables that a preset sets, by app. */
  async managedAppEnv(sandboxId: string): Promise<Record<string, Record<string, string>>> {
    const loaded = await this.load(this.#options.context.deps.sandboxes.workspace(sandboxId));
    // An environment that could not be loaded gives an empty record, the same as a plan without
    // such variables.
    return loaded.kind === "ok" ? (loaded.plan.managedAppEnv ?? {}) : {};
  }

  /** Takes a workspace's hosts off the preview server. It never fails. */
  async releasePreviews(workspaceId: string): Promise<void> {
    // The colon closes the id, so that asking for `a1` does not also mean the hosts of `a12`.
    const server = this.#options.context.deps.previews?.server;
    // Hosts are released one by one, and a release that fails does not hold back the rest.
    for (const key of server?.keys(`${workspaceId}:`) ?? []) await server?.release(key).catch(() => {});
  }
}

function unavailable(path: string, message: string): EnvironmentStatus {
  // Both texts are cut to their limits here, so callers can pass messages of any length, and an
  // empty path when none is known.
  return {
    state: "unavailable",
    path: path.slice(0, LIMITS.appsFilePath),
    message: message.slice(0, LIMITS.message),
  };
}

/** A database can be asked while its checks still fail. */
function isUp({ startedAt, status }: EnvironmentService): boolean {
  // For example, "starting" with a start time counts as up, while "starting" with null does not,
  // as nothing has started yet.
  return status === "up" || status === "unhealthy" || (status === "starting" && startedAt !== null);
}
