import { setImmediate } from "node:timers/promises";
import type { EnvironmentService } from "#ipc/environment.ts";
import type { AppsState, UnitState } from "#sandbox/adapters/docker/apps/app-records.ts";
import { refusedService } from "#sandbox/adapters/docker/services/service-standing.ts";
import type { Entry } from "#sandbox/adapters/docker/workspace/receipt.ts";
import type { EnsureOptions } from "#sandbox/adapters/docker/workspace/workspace-containers.ts";
import { parseAppsYaml } from "#sandbox/definition/parse-apps-yaml.ts";
import type { RunService } from "#sandbox/definition/plan/services-plan.ts";
import type { WorkspaceAppsYamlRead } from "#sandbox/definition/workspace-apps-yaml.ts";
import type { EngineDependencies, SandboxWorkspace, SleepMark } from "#sandbox/sandboxes/dependencies.ts";
import { SandboxEngine } from "#sandbox/sandboxes/engine.ts";

export const THREAD = "thread";
const WORKSPACE: SandboxWorkspace = { id: "copy", hostPath: "/copy", status: "prepared", checkpoint: null };
const LOCATION = { endpoint: "unix:///docker", daemonId: "daemon", arch: "x86_64" };
/**
 * What `unitOf` reports for a unit that has no record yet, as opposed to one that was launched and
 * has ended.
 */
const UNKNOWN = { known: false, alive: false, startedAt: null, stopped: false, exitCodes: [], phase: null };

/**
 * The port is kept with the unit so that `inspect` can work out what listens.
 */
type Unit = UnitState & { port?: number | null };

/** The sandboxes' engine with one thread, whose Docker, clock and people only do what a test has them do. */
export function scriptedSandbox(apps: string | null, overrides: Partial<EngineDependencies> = {}) {
  /** What the engine did, in this order. */
  const done: string[] = [];
  const log: string[] = [];
  const world = {
    now: Date.parse("2026-01-01T00:00:00Z"),
    /** The text of the apps file; null without one. */
    apps,
    workspace: WORKSPACE as SandboxWorkspace | null,
    /** What Docker answers to everything. */
    docker: null as Error | null,
    busy: false,
    terminals: false,
    viewing: false,
    archived: false,
    abandoned: false,
    /** How apps answer to health checks. */
    answers: async () => 200,
    exitCode: 0,
    logs: {} as Record<string, string>,
    mode: "workspace" as "workspace" | "full",
    asleep: null as SleepMark | null,
    entry: null as Entry | null,
    units: new Map<string, Unit>(),
    services: new Set<string>(),
    /** The repositories whose setup is done. */
    setUp: new Set<string>(),
  };
  // One entry for each pending `sleep`, where `wake` is the resolver of its promise. `pass` is
  // what takes entries out.
  const sleepers = new Set<{ at: number; wake(): void }>();

  // Called before anything changes in `ensure`, so a Docker error leaves the entry, the units and
  // the services as they were.
  const reach = () => {
    if (world.docker) throw world.docker;
  };
  const save = (phase: Entry["phase"], receipt: Entry["receipt"]) => {
    world.entry = { phase, receipt };
  };
  // Units stay on record as not alive, while services leave the set, which is what makes
  // `standingOf` call them "stopped".
  const endProcesses = () => {
    for (const unit of world.units.values()) unit.alive = false;
    world.services.clear();
  };

  // Finds, starts or creates, depending on the entry's phase and ports. Say generation 1 runs with
  // port 3000 and the ports 3000 and 5173 are asked for: with `recreate` it becomes generation 2
  // with the host ports 43000 and 45173, and without it generation 1 is found with `portsCurrent`
  // false.
  async function ensure(_: unknown, _hooks: unknown, { ports, recreate = true, tier }: EnsureOptions) {
    reach();
    const { receipt, phase } = world.entry ?? {};
    const published = receipt?.ports?.map(({ containerPort }) => containerPort) ?? [];
    // Compared as joined text, so the order counts: "3000,5173" does not fit "5173,3000". Ports
    // left undefined fit whatever is published.
    const fits = ports === undefined || String(ports) === String(published);
    const answer = (action: "found" | "started" | "created", of: Entry["receipt"], made?: "base" | "L1" | "L2") => {
      done.push(`${action} container ${of.generation}`);
      save("running", of);
      return { ...LOCATION, container: of.name, generation: of.generation, action, ports: of.ports ?? [], tier: made! };
    };
    // This must return before `endProcesses`, since a container that is found running keeps its
    // apps and services.
    if (receipt && phase === "running" && (fits || !recreate))
      return { ...answer("found", receipt), portsCurrent: fits };
    // Both ways on from here begin with a container in which nothing runs yet.
    endProcesses();
    if (receipt && phase === "created" && fits) return { ...answer("started", receipt), portsCurrent: true };
    // Only a new container forgets its units and finished setups. One that was merely started
    // again has returned above with both intact.
    world.units.clear();
    world.setUp.clear();
    // Counts on from the last receipt even when its container was removed, so a generation is not
    // used twice: after a removed 2 comes 3.
    const generation = (receipt?.generation ?? 0) + 1;
    const made = {
      version: 1 as const,
      installationId: "i",
      workspaceId: "copy",
      hostPath: "/copy",
      image: "base",
      name: "container",
      endpoint: LOCATION.endpoint,
      daemonId: LOCATION.daemonId,
      generation,
      ports: (ports ?? published).map((containerPort) => ({ containerPort, hostPort: containerPort + 40_000 })),
    };
    // The tier is asked for only on creation, and before the new entry is saved. While the
    // callback runs, `world.entry` is still the old one, and if it rejects, no creation is
    // recorded.
    const choice = await tier?.(LOCATION);
    return { ...answer("created", made, choice?.tier ?? "base"), portsCurrent: true };
  }

  const standingOf = ({ name, image }: RunService): EnvironmentService => ({
    name,
    image,
    kind: "container",
    exitCode: null,
    port: null,
    host: null,
    note: null,
    status: world.services.has(name) ? "up" : "stopped",
    startedAt: null,
  });

  const deps: EngineDependencies = {
    sandboxes: {
      workspace: () => world.workspace,
      // Brings the workspace back when a test has set it to null, and otherwise keeps the one that
      // is there.
      prepareWorkspace: async () => (world.workspace ??= WORKSPACE),
      sandboxOfWorkspace: () => THREAD,
      projectOf: () => "project",
      // Parsed anew on each call, so a new text in `world.apps` counts from the next read on.
      readConfig: async () => readOf(world.apps),
      exists: async (_, path) => path !== "missing",
    },
    containers: {
      workspace: {
        receipt: () => world.entry,
        location: async () => {
          reach();
          return LOCATION;
        },
        ensure,
        // The receipt stays under the phase "created", from which `ensure` starts the same
        // generation again. Without a running container nothing is recorded.
        async stop() {
          if (world.entry?.phase !== "running") return false;
          done.push("stopped container");
          endProcesses();
          save("created", world.entry.receipt);
          return true;
        },
        hasStopped: async () => false,
        // Keeps the receipt under the phase "removed", because `ensure` needs its generation and
        // ports for the next container.
        async replace() {
          done.push("removed container");
          if (world.entry) save("removed", world.entry.receipt);
          return true;
        },
        // The phase stays "running" and the generation stays the same; only the processes are
        // gone.
        async resetProcesses() {
          if (world.entry?.phase !== "running") return false;
          done.push("restarted container");
          endProcesses();
          return true;
        },
        async endCommands() {
          done.push("ended commands");
          return true;
        },
        runningWorkspaces: () => (world.entry?.phase === "running" ? [WORKSPACE.id] : []),
        sleepingWorkspaces: () => (world.entry?.phase === "created" ? [WORKSPACE.id] : []),
      },
      apps: {
        // A unit that is alive is left alone and adds nothing to `done`. A dead one is launched
        // over its old record.
        async launch(_, { name, repoDir, repoSetup, startup, port }) {
          if (world.units.get(name)?.alive) return "running";
          if (repoSetup.length > 0) world.setUp.add(repoDir ?? ".");
          done.push(`launched ${name}`);
          const ended = { alive: false, exitCodes: [], phase: "done" as const };
          // Without startup commands there is nothing to keep alive, so the unit is at once
          // "done", though the launch still answers "started".
          const runs = startup.length > 0 ? { alive: true, exitCodes: [], phase: "startup" as const } : ended;
          // The clock counts milliseconds and this field seconds: 1767225600000 becomes
          // 1767225600.
          const startedAt = world.now / 1_000;
          world.units.set(name, { name, port, startedAt, known: true, stopped: false, setupDone: true, ...runs });
          return "started";
        },
        async clearSetup(_, units, repo) {
          // A true `repo` drops the finished setups of all repositories. The units' own
          // `setupDone` stays as it is.
          if (repo) world.setUp.clear();
          done.push(`cleared setup of ${units}`);
        },
        async runSetup(_, { unit }) {
          done.push(`set up ${unit}`);
          return world.exitCode;
        },
        // A name without a record gets one here, known and stopped, since `unitOf` supplies the
        // other fields.
        async stop(_, names) {
          done.push(`stopped ${names}`);
          for (const name of names)
            world.units.set(name, { ...unitOf(name), known: true, alive: false, stopped: true });
        },
        // Only units that are alive and undeclared go. With "web" and "api" alive and "web"
        // declared, "api" is recorded as ended and deleted, while a dead undeclared unit keeps its
        // record.
        async endOthers(_, declared) {
          const others = [...world.units.values()].filter(({ alive, name }) => alive && !declared.includes(name));
          if (others.length > 0) done.push(`ended ${others.map(({ name }) => name)}`);
          for (const { name } of others) world.units.delete(name);
        },
        // The order of the spreads matters: what is carried wins over what was on record, and the
        // unit counts as known in any case.
        async carry(_, units) {
          done.push(`carried ${units.map(({ name }) => name)}`);
          for (const unit of units) world.units.set(unit.name, { ...unitOf(unit.name), ...unit, known: true });
        },
        // Each unit is copied, because `endProcesses` changes records in place and would otherwise
        // alter an answer already given. A port listens only while its unit is alive.
        async inspect(_, names): Promise<AppsState> {
          const apps = new Map(names.map((name) => [name, { ...unitOf(name) }]));
          const open = [...apps.values()].flatMap(({ alive, port }) => (alive && port ? [port] : []));
          const listening = new Map(open.map((port) => [port, { loopbackOnly: false }]));
          return { apps, listening, repoSetupsDone: world.setUp };
        },
        // The key joins kind and name, as in "app web". `logs` reads the same entries, and gives
        // one empty line when there is none.
        logTail: async (_, name, kind) => world.logs[`${kind} ${name}`] ?? "",
        logs: async (_, name) => (world.logs[`app ${name}`] ?? "").split("\n"),
      },
      services: {
        status: async (_, { run, notRun }) => [...run.map(standingOf), ...notRun.map(refusedService)],
        owed: async (_, { run }) => run.flatMap(({ name }) => (world.services.has(name) ? [] : name)),
        // Names given in `only` limit the call to these and remove nothing, and neither does a
        // plan that is `unknown`. Otherwise, with "db" and "cache" up and a plan of "db" and
        // "mail", it removes "cache", starts "mail" and returns just "mail".
        async ensure(_, { run, unknown }, which, { names: only } = {}) {
          const names = only ?? run.map(({ name }) => name);
          const surplus = only || unknown ? [] : [...world.services].filter((name) => !names.includes(name));
          if (surplus.length > 0) done.push(`removed services: ${surplus}`);
          for (const name of surplus) world.services.delete(name);
          const started = names.filter((name) => !world.services.has(name));
          if (started.length > 0) done.push(`started ${which} services: ${started}`);
          for (const name of started) world.services.add(name);
          return started;
        },
        waitReady: async () => {},
        async stop(_, __, names) {
          for (const name of names) world.services.delete(name);
        },
        restart: async () => {},
        containers: { states: async () => new Map(), logs: async () => [] },
      },
    },
    activity: {
      busy: () => world.busy,
      terminalsOpen: () => world.terminals,
      viewing: () => world.viewing,
      archived: () => world.archived,
      abandoned: () => world.abandoned,
    },
    runtime: {
      mode: () => world.mode,
      activate() {
        world.mode = "full";
      },
      defer() {
        world.mode = "workspace";
      },
      asleep: () => world.asleep,
      sleep(_, reason, at = "") {
        world.asleep = { reason, at };
      },
      wake() {
        world.asleep = null;
      },
    },
    options: {
      settleMs: 0,
      now: () => world.now,
      // Even a sleep of 0 ms lasts until the next `pass`, as nothing else resolves it.
      sleep: (ms) => new Promise((wake) => sleepers.add({ at: world.now + ms, wake })),
      fetch: async () => new Response(null, { status: await world.answers() }),
    },
    log: (line) => log.push(line),
    ...overrides,
  };

  // The fallback is made afresh and not stored, so asking about a unit does not put it on record.
  function unitOf(name: string): Unit {
    return world.units.get(name) ?? { ...UNKNOWN, name, setupDone: false };
  }

  // `done`, `log` and `world` are the live objects. `news` empties `done` itself, so what it has
  // returned no longer shows there.
  return {
    deps,
    done,
    engine: new SandboxEngine(deps),
    log,
    world,
    unitOf,
    /** What was done since this was last asked. */
    news: () => done.splice(0),
    /** Lets time pass, and wakes who waited for it. */
    async pass(ms: number) {
      // The whole time passes before anyone wakes. A loop that sleeps 1000 ms therefore wakes once
      // in `pass(5_000)`, not five times, since its next sleep is counted from the new time.
      world.now += ms;
      for (const sleeper of sleepers) {
        if (sleeper.at > world.now) continue;
        sleepers.delete(sleeper);
        sleeper.wake();
      }
      await settled();
    },
  };
}

/** Lets everything go on that waits for nothing outside. */
export function settled(): Promise<void> {
  // Promise callbacks that are ready, and those they lead to, run before an immediate does. Work
  // that waits for real timers or the network may still be pending afterwards.
  return setImmediate();
}

/**
 * Tells a missing file from one that does not parse: the first has no path, the second has the
 * parser's message.
 */
function readOf(text: string | null): WorkspaceAppsYamlRead {
  if (text === null) return { ok: false, reason: "missing", path: null, message: "There is no apps file." };
  try {
    const config = parseAppsYaml(text);
    const repo = { dir: null, path: "apps.yml", config, source: text };
    return { ok: true, path: "apps.yml", config, repos: [repo], problems: [], ignored: [] };
  } catch (error) {
    return { ok: false, reason: "invalid", path: "apps.yml", message: (error as Error).message };
  }
}
