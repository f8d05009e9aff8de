/*
 * Launches each setup of a plan in a container, watches it by polling, then has the started
 * servers answer requests so that their caches get written. The order of calls matters: setUp
 * fills two lists, the launched names and the apps whose setup is done; warm works on the second
 * and stop on the first. Waits on the container units go through one helper that rejects with the
 * signal's reason on an abort. A failed setup comes back as text, while trouble in the warm boot
 * is logged and costs nothing but caches.
 */
import { lstat } from "node:fs/promises";
import { join } from "node:path";
import { repoSetupUnit } from "#shared/sandbox/unit-names.ts";
import { timeLimit } from "#shared/time-limit.ts";
import { sleep, unlessAborted } from "#shared/waiting.ts";
import type { AppsState, LaunchUnit, UnitState } from "../../adapters/docker/apps/app-records.ts";
import type { ContainerTarget, DockerOptions, DockerResult } from "../../adapters/docker/runner.ts";
import type { EnvironmentPlan, PlannedApp, PlannedRepo } from "../../definition/plan/environment-plan.ts";
import { uncarriedRepoSetups } from "../../definition/plan/environment-plan.ts";
import type { HealthProbe } from "../../definition/plan/health-probes.ts";
import { appHealthProbes, httpStatusPasses } from "../../definition/plan/health-probes.ts";
import { appWorkdir } from "../../definition/plan/workspace-places.ts";
import { reasonOf } from "../../failure-text.ts";
import { sandboxFile } from "../../sandbox-file.ts";
import type { AppUnits } from "../../sandboxes/dependencies.ts";
import { EnvScripts } from "../../sandboxes/launcher.ts";
import { timed } from "../../timing.ts";

/**
 * Counted for each setup anew, not for all of them together.
 */
const SETUP_MS = 20 * 60_000;
const SETUP_POLL_MS = 1_000;
const READY_MS = 5 * 60_000;
const READY_POLL_MS = 2_000;
const SETTLE_MS = 15_000;
const STATUS_MS = 30_000;
const REQUESTS_MS = 30_000;
/**
 * The time for requests grows with the paths: one path gets 30 s + 150 s = 180 s, three get 480 s,
 * which is just the cap, and four get 480 s as well.
 */
const REQUESTS_PER_PATH_MS = 150_000;
const MAX_REQUESTS_MS = 8 * 60_000;

/**
 * More lines are asked for than are shown, since blank lines and marker lines are dropped before
 * the last eight are taken.
 */
const LOG_LINES = 20;
const SHOWN_LINES = 8;
const MAX_TAIL = 600;

const WARM_STATUS = sandboxFile("images/bake/warm-status.sh");
const WARM_REQUESTS = sandboxFile("images/bake/warm-requests.sh");

/** Nothing is known of the person's secrets while an image is built. */
const NO_SECRETS = { env: {}, notices: [] };

type BakeUnitsOptions = {
  apps: AppUnits;
  target: ContainerTarget;
  plan: EnvironmentPlan;
  /** The folder of the project's copy on this machine. */
  files: string;
  /** Runs a script in the container. */
  exec(script: string, args: readonly string[], options: DockerOptions): Promise<DockerResult>;
  signal: AbortSignal;
  report(label: string): void;
  log(message: string): void;
  /** How long servers get to write their caches after the last answer. */
  settleMs?: number | undefined;
};

/** Runs a project's setups and apps once while its image is built. */
export class BakeUnits {
  readonly #options: BakeUnitsOptions;
  /**
   * Names of all units whose launch came through, those of setups without an app included, so that
   * stop can end them.
   */
  readonly #launched: string[] = [];
  /**
   * Apps alone, and each only once its setup is done. Whatever is missing here gets no readiness
   * check and no request.
   */
  readonly #started: PlannedApp[] = [];

  constructor(options: BakeUnitsOptions) {
    this.#options = options;
  }

  /** Whether an app was started. */
  get runsApps(): boolean {
    return this.#started.length > 0;
  }

  /** Runs one setup after another, since two may share a database, those of the given repositories first. Gives what failed. */
  async setUp(owed: readonly PlannedRepo[]): Promise<string | null> {
    const { log, plan, report } = this.#options;
    const [apps, setupOnly] = [await this.#present(plan.apps), await this.#present(plan.setupOnly)];
    // The owed repositories come first in the list below by themselves, so they are taken out here
    // and don't run twice. The comparison is by identity: equal copies of the plan's objects would
    // not be recognised.
    const alone = uncarriedRepoSetups(plan, [...apps, ...setupOnly]).filter((repo) => !owed.includes(repo));
    const scripts = new EnvScripts(plan, NO_SECRETS);
    // Units without an app carry no repository setup of their own, so it is looked up in the plan
    // by folder; a folder without a match gives an empty list.
    const setupOf = (dir: string | null) => plan.repos.find((repo) => repo.dir === dir)?.setup ?? [];
    // With no startup command and no port, such a unit has nothing to serve once its setup is
    // over.
    const notStarted = { startup: [], port: null, resetDevArtifacts: false };
    const units: { label: string; unit: LaunchUnit; app?: PlannedApp }[] = [
      ...[...owed, ...alone].map(({ dir, setup }) => ({
        label: `Running the setup of ${dir ?? "the project"}`,
        unit: {
          ...notStarted,
          name: repoSetupUnit(dir),
          workdir: appWorkdir(dir),
          repoDir: dir,
          repoSetup: setup,
          setup: [],
          envScript: "",
          repoEnvScript: scripts.ofRepo(dir),
        },
      })),
      ...apps.map((app) => {
        const { name, workdir, repoDir, repoSetup, setup, startup, port } = app;
        const place = { name, workdir, repoDir, repoSetup, setup, startup, port, resetDevArtifacts: false };
        return { label: `Setting up ${name}`, unit: { ...place, ...scripts.of(app) }, app };
      }),
      ...setupOnly.map((unit) => {
        const { name, workdir, repoDir, setup } = unit;
        const place = { ...notStarted, name, workdir, repoDir, setup, repoSetup: setupOf(repoDir) };
        return { label: `Setting up ${name}`, unit: { ...place, ...scripts.of(unit) } };
      }),
    ];
    // One at a time: the next unit is launched when the one before has left its setup, though an
    // app launched earlier may go on serving meanwhile.
    for (const { label, unit, app } of units) {
      report(label);
      const failure = await timed(log, `bake.tailSetup(${unit.name})`, () => this.#setUp(unit));
      if (failure !== null) {
        // The first failure ends the whole run. Servers of earlier units may still be up, so they
        // are stopped before the reason is given.
        await this.stop();
        return failure;
      }
      // Units without an app are not recorded, which is why a plan that holds nothing else leaves
      // runsApps false.
      if (app) this.#started.push(app);
    }
    return null;
  }

  async #present<Unit extends { whenExists: string | null }>(units: readonly Unit[]): Promise<Unit[]> {
    // A unit without a condition counts as present. The answers keep the order of the units, so
    // the filter can match them by index.
    const present = await Promise.all(units.map(({ whenExists }) => whenExists === null || this.#exists(whenExists)));
    return units.filter((_, index) => present[index]);
  }

  #exists(path: string): Promise<boolean> {
    // A link counts even when its target is missing, because lstat does not follow it. Any error
    // counts as absence.
    return lstat(join(this.#options.files, path)).then(
      () => true,
      () => false,
    );
  }

  /** Gives what failed, or null. */
  async #setUp(unit: LaunchUnit): Promise<string | null> {
    const { apps, signal, target } = this.#options;
    const { name } = unit;
    await this.#unlessAborted(apps.launch(target, unit));
    // Noted only after the launch came through, and before the first poll, so that a setup that
    // fails or runs out of time is among those that stop ends.
    this.#launched.push(name);
    for (const late = timeLimit(SETUP_MS); !late.aborted; await sleep(SETUP_POLL_MS, signal)) {
      const state = (await this.#inspect([name])).apps.get(name);
      // A unit that the inspection does not list yet counts as running, so a slow start is no
      // failure.
      const outcome = state ? setupOutcomeOf(state) : "running";
      if (outcome === "done") return null;
      if (outcome !== "running") return `${name}'s setup ${outcome}${await this.#logTail(name)}`;
    }
    return `${name}'s setup did not finish in time${await this.#logTail(name)}`;
  }

  async #logTail(name: string): Promise<string> {
    const { apps, target } = this.#options;
    // Logs that can't be read must not hide the failure that is being told, so they count as
    // empty. An abort still gets through.
    const lines = await this.#unlessAborted(apps.logs(target, name, LOG_LINES).catch(() => []));
    // Marker lines are left out before the cut, so they take none of the eight places. The end of
    // the joined text is kept, as the last lines tell most about a failure.
    const shown = lines.filter((line) => line.trim() && !line.startsWith("@@TWK_")).slice(-SHOWN_LINES);
    return shown.length > 0 ? `: ${shown.join(" | ").slice(-MAX_TAIL)}` : "";
  }

  #inspect(names: readonly string[]): Promise<AppsState> {
    return this.#unlessAborted(this.#options.apps.inspect(this.#options.target, names));
  }

  #unlessAborted<Result>(work: Promise<Result>): Promise<Result> {
    const { signal } = this.#options;
    // The callback throws instead of giving a substitute, so callers see an abort as a rejection
    // and need no check of their own.
    return unlessAborted(work, signal, () => {
      throw signal.reason;
    });
  }

  /** Ends whatever was launched. */
  async stop(): Promise<void> {
    const { apps, plan, target } = this.#options;
    if (this.#launched.length > 0) await this.#unlessAborted(apps.stop(target, this.#launched, plan.ports));
  }

  /** Has the servers fill their caches. The image does without those that don't. */
  async warm(): Promise<void> {
    const { log, settleMs = SETTLE_MS, signal } = this.#options;
    try {
      const pending = await this.#waitReady();
      if (pending.length > 0)
        log(
          `The sandbox L2 warm boot: ${pending.map(({ name }) => name).join(", ")} did not become ready in time; the image keeps whatever caches were written.`,
        );
      // All servers are asked at once, also those that are not ready. A failed request is logged
      // in #request, so one server does not cut off the others.
      await Promise.all(this.#started.map((app) => this.#request(app)));
      await sleep(settleMs, signal);
    } catch (error) {
      // Tells an abort from a plain failure: the first must reach the caller, the second is logged
      // and the build goes on.
      signal.throwIfAborted();
      log(
        `The sandbox L2 warm boot did not finish (${reasonOf(error)}); the image keeps whatever caches were written.`,
      );
    }
    // #request swallows what its command rejects with, an abort included, so the signal is looked
    // at once more before this counts as finished.
    signal.throwIfAborted();
  }

  /** Gives the apps that neither serve nor ended in time. */
  async #waitReady(): Promise<PlannedApp[]> {
    let pending: readonly PlannedApp[] = this.#started;
    // The limit is looked at after an inspection, so there is at least one round. An app that
    // served or ended leaves the list and is not asked again.
    for (const late = timeLimit(READY_MS); ; await sleep(READY_POLL_MS, this.#options.signal)) {
      const state = await this.#inspect(pending.map(({ name }) => name));
      const isPending = await Promise.all(
        pending.map(async (app) => isAlive(state.apps.get(app.name)) && !(await this.#isReady(app, state))),
      );
      pending = pending.filter((_, index) => isPending[index]);
      if (pending.length === 0 || late.aborted) return [...pending];
    }
  }

  async #isReady(app: PlannedApp, { listening }: AppsState): Promise<boolean> {
    const passes = async (probe: HealthProbe): Promise<boolean> => {
      // All probes must pass, and an app without probes is ready at once. A tcp probe needs no
      // command, since the inspection already tells which ports listen.
      if (probe.kind === "tcp") return probe.port !== null && listening.has(probe.port);
      if (probe.kind === "exists") return this.#exists(join(app.dir ?? "", probe.path));
      if (app.port === null || !listening.has(app.port)) return false;
      const { stdout } = await this.#options.exec(WARM_STATUS, [String(app.port), fromRoot(probe.path)], {
        timeoutMs: STATUS_MS,
      });
      // Without curl in the container the status can't be known, so a listening port has to do;
      // otherwise the wait would run to its limit.
      return stdout.trim() === "nocurl" || httpStatusPasses(probe.accept, Number(stdout));
    };
    return (await Promise.all(appHealthProbes(app).map(passes))).every(Boolean);
  }

  async #request({ health, port }: PlannedApp): Promise<void> {
    if (port === null) return;
    const endpoints = health.flatMap((check) => (check.kind === "endpoint" ? fromRoot(check.path) : []));
    // The root path is asked for in any case, and the set keeps an endpoint at "/" from being
    // asked for twice.
    const paths = [...new Set(["/", ...endpoints])];
    const timeoutMs = Math.min(REQUESTS_MS + REQUESTS_PER_PATH_MS * paths.length, MAX_REQUESTS_MS);
    try {
      await this.#options.exec(WARM_REQUESTS, [String(port), ...paths], { timeoutMs });
    } catch (error) {
      this.#options.log(`The sandbox L2 warm boot: a server kept its answer (${reasonOf(error)}).`);
    }
  }
}

/** "running", "done", or how it failed. */
function setupOutcomeOf({ alive, exitCodes, known, phase }: UnitState): string {
  const [code] = exitCodes;
  // The phase goes before the exit code: a unit that has reached its startup got through its
  // setup, even if a command has ended with a code since.
  if (phase === "startup" || (phase === "done" && code === undefined)) return "done";
  if (code !== undefined) return `failed (exit ${code})`;
  return known && !alive ? "failed" : "running";
}

function isAlive(unit: UnitState | undefined): boolean {
  // A unit of which nothing is known yet counts as alive, so it stays pending instead of being
  // taken for one that ended.
  return !unit?.known || unit.alive;
}

function fromRoot(path: string): string {
  return path.startsWith("/") ? path : `/${path}`;
}
