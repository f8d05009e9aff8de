/*
 * Works out the status entry of one app from its recorded state, the files of its workspace and
 * live probes. appStatus first settles what the records decide alone, such as a stopped, failed or
 * finished app, and probes only an app that is alive and past its setup. Two maps keyed by launch
 * last as long as the instance, so a result also depends on earlier calls: a past success spaces
 * out the HTTP requests and changes how a later failure is judged.
 */
import type { EnvironmentApp } from "#ipc/environment.ts";
import { timeLimit } from "#shared/time-limit.ts";
import type { AppsState, UnitState } from "../adapters/docker/apps/app-records.ts";
import type { PortMapping } from "../adapters/docker/workspace/receipt.ts";
import type { PlannedApp } from "../definition/plan/environment-plan.ts";
import type { HealthProbe } from "../definition/plan/health-probes.ts";
import { appHealthProbes, failingAppStatus, httpStatusPasses } from "../definition/plan/health-probes.ts";
import type { SandboxWorkspace } from "./dependencies.ts";
import type { EngineContext } from "./engine-context.ts";

const CHECK_TIMEOUT_MS = 4_000;
/**
 * Counts from the last requested pass. A failed round does not move it, so the next call asks
 * again at once.
 */
const ASK_AGAIN_MS = 60_000;
const ONLY_INSIDE =
  "It listens on 127.0.0.1 inside the workspace container only, so this machine cannot reach it; start it on 0.0.0.0 (for example with --host 0.0.0.0).";

const PORTS = new Intl.ListFormat("en-GB");
const MAX_PORTS = 5;

export type AppSighting = {
  workspace: SandboxWorkspace;
  app: PlannedApp;
  /** What the container tells; null while none runs. */
  state: AppsState | null;
  ports: readonly PortMapping[];
  /** The name of the container that runs. */
  container: string | null;
};

/** Tells how an app is, from what its container says and from its own answers. */
export class AppHealth {
  readonly #context: EngineContext;
  /** When each launch first passed its checks. */
  readonly #readyAt = new Map<string, number>();
  /** When each launch last passed them by an answer of its own. */
  readonly #answeredAt = new Map<string, number>();

  constructor(context: EngineContext) {
    this.#context = context;
  }

  /**
   * The order of the returns is the rule: the first case that fits wins, and later ones rely on
   * what earlier ones ruled out.
   */
  async appStatus(sighting: AppSighting): Promise<EnvironmentApp> {
    const { workspace, app, container, ports } = sighting;
    const unit = sighting.state?.apps.get(app.name);
    const base = entryOf(app, unit, hostPortOf(ports, app.port));
    // A lookup that fails counts as a missing path, because the context's exists turns errors into
    // false.
    if (app.whenExists !== null && !(await this.#context.exists(workspace, app.whenExists)))
      return { ...base, note: `Not started: ${app.whenExists} does not exist in the workspace (when.exists).` };
    // A unit recorded as alive without a running container is out of date, so it shows as stopped.
    // A dead one goes on, so that its exit codes can still be told.
    if (!unit?.known || (container === null && unit.alive)) return base;
    const { alive, exitCodes, phase, startedAt, stopped } = unit;
    // Has to come before the exit codes, or an app that was stopped on purpose and ended with a
    // non-zero code would show as an error.
    if (stopped) return { ...base, note: alive ? "Stopping." : null };
    // The first non-zero code is the one reported: 0, 137, 1 gives 137.
    const failure = exitCodes.find((code) => code !== 0);
    if (failure !== undefined) {
      const note =
        phase === "setup" ? "Its setup failed." : alive ? failedButAliveNote(app.startup.length, exitCodes) : null;
      return { ...base, status: "error", exitCode: failure, note };
    }
    // Only zeros can be left here. Without any code nothing has finished, and the entry stays
    // "stopped".
    if (!alive) return exitCodes.length > 0 ? { ...base, status: "exited", exitCode: 0 } : base;
    if (phase === "setup") return { ...base, status: "starting", note: "Running setup." };

    // A new container or start time makes a new key, so a relaunched app does not inherit the
    // readiness of its previous launch.
    const launch = `${container}:${app.name}:${startedAt ?? 0}`;
    const now = this.#context.now();
    // Each request is in the app's log, between the lines that the person looks for.
    const isAsked = now - (this.#answeredAt.get(launch) ?? Number.NEGATIVE_INFINITY) >= ASK_AGAIN_MS;
    const { passed, note } = await this.#checks(sighting, isAsked);
    // Passing just by listening does not renew this time. After a pass at 0 ms, a call at 30,000
    // may settle for listening, and one at 60,000 asks again.
    if (passed && isAsked) this.#answeredAt.set(launch, now);
    if (passed && !this.#readyAt.has(launch)) this.#readyAt.set(launch, now);
    const readySince = this.#readyAt.get(launch);
    const readyAt = readySince === undefined ? null : new Date(readySince).toISOString();
    // The clock is in milliseconds and startedAt in seconds: 90,000 ms and a start at 60 give an
    // age of 30. An unknown start counts as infinitely old.
    const ageSeconds = startedAt === null ? Number.POSITIVE_INFINITY : now / 1_000 - startedAt;
    const status = passed ? "up" : failingAppStatus({ wasReady: readySince !== undefined, ageSeconds });
    return { ...base, status, readyAt, note };
  }

  /** Unless the app is asked, it is enough that it listens. */
  async #checks(
    { workspace, app, state, ports }: AppSighting,
    isAsked: boolean,
  ): Promise<{ passed: boolean; note: string | null }> {
    const hostPort = hostPortOf(ports, app.port);
    const listens = (port: number | null) => port !== null && (state?.listening.has(port) ?? false);
    // Paths of "exists" probes are relative to the app's folder, if it has one. An HTTP probe is
    // sent even when isAsked is false if the state does not show the port as listening.
    const passes = async (probe: HealthProbe): Promise<boolean> => {
      if (probe.kind === "tcp") return listens(probe.port);
      if (probe.kind === "exists")
        return this.#context.exists(workspace, app.dir === null ? probe.path : `${app.dir}/${probe.path}`);
      // Without a published port nobody outside the container can ask.
      return hostPort === null || (!isAsked && listens(app.port)) ? listens(app.port) : this.#answers(hostPort, probe);
    };
    // The probes run side by side and all must pass. The port note is made either way, so an app
    // that is up can carry one too.
    const passed = await Promise.all(appHealthProbes(app).map(passes));
    return { passed: passed.every(Boolean), note: portNote(app, state) };
  }

  /** Asks the published port, so that no preview has to work for an app to count as ready. */
  async #answers(hostPort: number, { path, accept }: Extract<HealthProbe, { kind: "http" }>): Promise<boolean> {
    const url = `http://127.0.0.1:${hostPort}${path.startsWith("/") ? "" : "/"}${path}`;
    try {
      // A redirect is not followed: its own status is judged, not the page it leads to.
      const response = await this.#context.fetch(url, {
        redirect: "manual",
        signal: timeLimit(CHECK_TIMEOUT_MS),
      });
      // Only the status matters. Cancelling frees the connection without reading the body, and the
      // catch keeps a failed cancel from becoming an unhandled rejection.
      void response.body?.cancel().catch(() => {});
      return httpStatusPasses(accept, response.status);
    } catch {
      // A refused connection and a timeout both end here, so an app that is down fails its probe
      // instead of failing the whole status.
      return false;
    }
  }
}

/**
 * The early returns of appStatus hand this out unchanged or override single fields, so its
 * defaults must describe an app that does not run.
 */
function entryOf(app: PlannedApp, unit: UnitState | undefined, hostPort: number | null): EnvironmentApp {
  const { name, dir, port, hmrPort, rewriteHost } = app;
  const startedAt = unit?.startedAt ?? null;
  return {
    name,
    status: "stopped",
    exitCode: null,
    dir,
    port,
    hmrPort,
    hostUrl: hostPort === null ? null : `http://127.0.0.1:${hostPort}`,
    containerUrl: port === null ? null : `http://localhost:${port}`,
    proxyHost: rewriteHost && port !== null ? `localhost:${port}` : null,
    startedAt: startedAt === null ? null : new Date(startedAt * 1_000).toISOString(),
    readyAt: null,
    note: null,
  };
}

/** Why nobody reaches the app at its port. */
function portNote({ name, port }: PlannedApp, state: AppsState | null): string | null {
  if (port === null || !state) return null;
  const listener = state.listening.get(port);
  if (listener) return listener.loopbackOnly ? ONLY_INSIDE : null;
  const others = state.apps.get(name)?.ports ?? [];
  // It began to listen while the container was read.
  if (others.includes(port)) return null;
  if (others.length === 0) return `Not listening on ${port} yet.`;
  // Ports beyond the fifth are left out without a hint. Three of them read like "3000, 3001 and
  // 5173".
  const found = PORTS.format(others.slice(0, MAX_PORTS).map(String));
  return `It listens on ${found}, not on ${port} as apps.yml says. Change one of the two.`;
}

function hostPortOf(ports: readonly PortMapping[], port: number | null): number | null {
  return ports.find(({ containerPort }) => containerPort === port)?.hostPort ?? null;
}

/**
 * exitCodes holds only commands that have ended. With 3 commands and codes 0 and 1, one is still
 * running and the note says "1 of 3 startup commands failed; 1 is still running."
 */
function failedButAliveNote(commands: number, exitCodes: readonly number[]): string {
  if (commands <= 1) return "Its startup command failed; some of its processes are still running.";
  const running = commands - exitCodes.length;
  if (running <= 0) return "Its startup commands ended; some of their processes are still running.";
  const failed = exitCodes.filter((code) => code !== 0).length;
  return `${failed} of ${commands} startup commands failed; ${running} ${running === 1 ? "is" : "are"} still running.`;
}
