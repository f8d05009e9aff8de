/*
 * Starts, stops and restarts the services of a sandbox, and tells their status from Docker's
 * answers and from what this object remembers. `ensure` announces its starts, begins the due ones
 * within `containers.serialize`, fetches images outside of it, begins those services in turns of
 * their own, and then waits until they serve. `stop` and `restart` use `serialize` too, while
 * `status` does not and may see a state in between. Failures, pulls and announced starts are kept
 * in memory under workspace and service, so another instance knows nothing of them.
 */
import type { EnvironmentService } from "#ipc/environment.ts";
import type { RunService, ServicesPlan } from "../../../definition/plan/services-plan.ts";
import { kindOf } from "../../../failure-text.ts";
import type { Services } from "../../../sandboxes/dependencies.ts";
import { DOCKER_DISK_FULL, saysDiskFull } from "../docker-program.ts";
import type { ServiceRun } from "../workspace/service-volumes.ts";
import type { ServiceContainers } from "./service-containers.ts";
import type { ServiceStarts, ServiceState, ServiceTarget } from "./service-records.ts";
import { ServiceContainerError } from "./service-records.ts";
import type { SandboxFacts } from "./service-standing.ts";
import {
  endedWithSandbox,
  FOREIGN_SERVICE,
  isNetworkGone,
  isNetworkStale,
  outcomeOf,
  refusedService,
  serviceStatus,
} from "./service-standing.ts";

const READY_WAIT_MS = 60_000;
/**
 * With the default wait of 60,000 ms this makes about 120 rounds at most, fewer when the questions
 * to Docker take long.
 */
const READY_POLL_MS = 500;

/**
 * `now` and `sleep` have to go by the same clock: the wait for readiness ends at a deadline read
 * from `now`, and a sleep that did not move it would keep the loop turning.
 */
type SandboxServicesOptions = {
  containers: ServiceContainers;
  now(): number;
  sleep(ms: number): Promise<void>;
  log(line: string): void;
  /** How long a start waits for its services to serve, unless a health check asks for more. 0 does not wait. */
  readyWaitMs?: number;
};

type Facts = { sandbox: SandboxFacts; states: ReadonlyMap<string, ServiceState> };

/** A service that is about to start. */
type Start = { service: RunService; settled: Promise<void>; settle(): void; isStopped: boolean };

/** Decides when the services of a sandbox run, and tells how they stand. */
export class SandboxServices implements Services {
  readonly containers: ServiceContainers;
  readonly #options: SandboxServicesOptions;
  /** Why the last start of a service failed. */
  readonly #failures = new Map<string, string>();
  /** The images that are on their way, by their names, and the services that need them. */
  readonly #fetches = new Map<string, Promise<void>>();
  /**
   * By service, unlike the fetches: two services with one image share a fetch, yet each has its
   * own key here and shows as pulling.
   */
  readonly #pulling = new Set<string>();
  /**
   * A set and not a map by key, because two calls of `ensure` may have announced the same service,
   * and a stop has to reach both.
   */
  readonly #starts = new Set<Start & { key: string }>();
  /** The services whose last start has told what it can of their data. */
  readonly #told = new Set<string>();

  constructor(options: SandboxServicesOptions) {
    this.#options = options;
    this.containers = options.containers;
  }

  /**
   * Entries come in the order of `run`, followed by those of `notRun`; `#settle` relies on this to
   * match them by index. Without a target or services Docker is not asked at all. It does more
   * than read: a run whose outcome can be told is noted for the service's data.
   */
  async status(
    target: ServiceTarget | null,
    { run, notRun }: Pick<ServicesPlan, "run" | "notRun">,
    { logLines }: { logLines?: number | undefined } = {},
  ): Promise<EnvironmentService[]> {
    const facts = target && run.length > 0 ? await this.#facts(target, run) : null;
    const entries = run.map(async (service) => {
      if (!target || !facts) return serviceStatus(service, null);
      const key = keyOf(target, service.name);
      const state = facts.states.get(service.name)!;
      const memory = {
        failure: this.#failures.get(key),
        isPulling: this.#pulling.has(key),
        now: this.#options.now(),
      };
      const entry = serviceStatus(service, { state, sandbox: facts.sandbox, memory });
      const outcome = outcomeOf(entry, state, facts.sandbox);
      // `#tell` catches its own errors, so a note that cannot be made does not cost the person the
      // status.
      if (outcome) await this.#tell(target, service.name, { outcome, finishedAt: state.finishedAt });
      if (!logLines || !state.exists || state.foreign) return entry;
      return { ...entry, log: await this.containers.logs(target, service.name, logLines) };
    });
    return [...(await Promise.all(entries)), ...notRun.map(refusedService)];
  }

  /**
   * A service with a kept failure is not owed, or one that cannot start would be asked for again
   * and again. `ensure` does not look at failures and tries it anyway; a start that succeeds, an
   * image that arrives or a stop clears the entry.
   */
  async owed(target: ServiceTarget, { run }: Pick<ServicesPlan, "run">): Promise<string[]> {
    if (run.length === 0) return [];
    const { sandbox, states } = await this.#facts(target, run);
    const isOwed = ({ name }: RunService) =>
      isDue(states.get(name)!, sandbox, "with-sandbox") && !this.#failures.has(keyOf(target, name));
    return namesOf(run.filter(isOwed));
  }

  /**
   * Gives the names of the services whose containers it started, whether or not they serve by now.
   * One that fails to start does not reject the call: its reason is kept for `status`, and the
   * others go on.
   */
  async ensure(
    target: ServiceTarget,
    { run, unknown = false }: Pick<ServicesPlan, "run" | "unknown">,
    which: ServiceStarts,
    {
      names,
      onWork,
      onFetch,
      settle = true,
    }: {
      names?: readonly string[];
      onWork?: (() => void) | undefined;
      onFetch?: (() => void) | undefined;
      settle?: boolean;
    } = {},
  ): Promise<string[]> {
    const { log } = this.#options;
    // Taken from the whole plan even when `names` picks a few, because the hosts have to list
    // every declared service.
    const declared = run.map(({ name }) => name);
    // Runs before the first `await`, so a `waitReady` or `stop` called right after `ensure`
    // already finds these starts.
    const starts = run.filter(({ name }) => !names || names.includes(name)).map((one) => this.#announce(target, one));
    const begin = (some: readonly Start[]) => this.#begin(target, some, { declared, which, onWork });
    try {
      const { started, left } = await this.containers.serialize(target, async () => {
        // Only a call for the full, known plan may remove containers. With `names` or `unknown`, a
        // service could look undeclared that is not. A removal that fails is logged and does not
        // hold up the start.
        if (!names && !unknown)
          await this.containers
            .removeUndeclared(target, declared)
            .catch((error) => log(`Could not remove services that are no longer declared (${kindOf(error)}).`));
        return begin(starts);
      });
      // Started, failed or not due, these are decided. Whoever waits for them need not wait for
      // another service's image.
      for (const start of starts) if (!left.includes(start)) start.settle();
      if (left.length > 0) onFetch?.();
      // Not in turn: an image may take a quarter of an hour, in which others are started and stopped.
      const fetched = left.map(async (start) => {
        const isThere = await this.#fetchImage(target, start.service);
        // Begins from the top, with facts read anew, since the sandbox or the service may have
        // changed during the fetch. A stop in the meantime has set `isStopped`, and then nothing
        // starts.
        if (isThere) started.push(...(await this.containers.serialize(target, () => begin([start]))).started);
        start.settle();
      });
      await Promise.all(fetched);
      // Nor this: who stops a service that comes up slowly need not wait for it.
      if (settle && started.length > 0) await this.#settle(target, started, true);
      return namesOf(started);
    } finally {
      // Settling twice does nothing more. This is for the case that something above threw, where a
      // waiting `waitReady` would otherwise hang.
      for (const start of starts) start.settle();
    }
  }

  /** Starts those that are due. The ones whose image has to be fetched first are left. */
  async #begin(
    target: ServiceTarget,
    starts: readonly Start[],
    { declared, which, onWork }: { declared: string[]; which: ServiceStarts; onWork: (() => void) | undefined },
  ): Promise<{ started: RunService[]; left: Start[] }> {
    // Read only once the turn has come, so a stop that was called while this start was queued
    // still counts.
    const wanted = starts.filter(({ isStopped }) => !isStopped).map(({ service }) => service);
    if (wanted.length === 0) return { started: [], left: [] };
    let facts: Facts;
    try {
      facts = await this.#facts(target, wanted);
    } catch (error) {
      // The services are not to blame for this, so no failure is kept for them, and the call goes
      // on as if none were due.
      this.#options.log(`Could not read the services before starting them (${kindOf(error)}).`);
      return { started: [], left: [] };
    }
    const due = wanted.filter(({ name }) => isDue(facts.states.get(name)!, facts.sandbox, which));
    if (due.length === 0) return { started: [], left: [] };
    onWork?.();
    const hasImage = await Promise.all(due.map((service) => this.#hasImage(target, service, facts)));
    const ready = due.filter((_, index) => hasImage[index]);
    // Services look for each other as soon as they run.
    await this.containers.hosts(target, declared);
    const running = await Promise.all(ready.map((service) => this.#start(target, service, facts)));
    const started = ready.filter((_, index) => running[index]);
    // Takes back the mark that `stop` sets, so that these come back with the sandbox the next
    // time.
    if (started.length > 0) await this.containers.mark(target, "clear", namesOf(started));
    // Say a, b and c are due, b has no image, and a fails to start: `started` is c and `left` is
    // b. The failure of a is kept for its status, and no fetch is tried for it.
    return { started, left: starts.filter(({ service }) => due.includes(service) && !ready.includes(service)) };
  }

  #announce(target: ServiceTarget, service: RunService): Start {
    const { promise, resolve } = Promise.withResolvers<void>();
    const settle = () => {
      this.#starts.delete(start);
      resolve();
    };
    const start = { key: keyOf(target, service.name), service, settled: promise, settle, isStopped: false };
    this.#starts.add(start);
    return start;
  }

  #startsOf(target: ServiceTarget, services: readonly RunService[]) {
    const keys = services.map(({ name }) => keyOf(target, name));
    return [...this.#starts].filter(({ key }) => keys.includes(key));
  }

  /**
   * Returns without an error also when a service failed or time ran out, so the caller has to ask
   * for the status. With `verdict` no checks are run from here, and the wait lasts until the
   * status itself has moved on from `starting`.
   */
  async waitReady(
    target: ServiceTarget,
    { run }: Pick<ServicesPlan, "run">,
    names: readonly string[],
    { verdict = false }: { verdict?: boolean } = {},
  ): Promise<void> {
    const services = run.filter(({ name }) => names.includes(name));
    if (services.length === 0) return;
    // Until its start is settled, a service may have no container yet, and its status would not
    // tell that one is coming.
    await Promise.all(this.#startsOf(target, services).map(({ settled }) => settled));
    await this.#settle(target, services, !verdict);
  }

  async stop(target: ServiceTarget, { run }: Pick<ServicesPlan, "run">, names: readonly string[]): Promise<void> {
    const services = run.filter(({ name }) => names.includes(name));
    if (services.length === 0) return;
    // Done before queueing, so that a start still waiting for its turn or its image gives up. One
    // that is already under way finishes first, and its container is then stopped below.
    for (const start of this.#startsOf(target, services)) start.isStopped = true;
    await this.containers.serialize(target, async () => {
      const states = await this.containers.states(target, services);
      // Checked for all names before anything changes: with one foreign container among them, none
      // is marked or stopped.
      if (Array.from(states.values()).some(({ foreign }) => foreign)) throw new ServiceContainerError(FOREIGN_SERVICE);
      // Marked before the stopping, so the wish of the person holds even if a container fails to
      // stop.
      await this.containers.mark(target, "set", namesOf(services));
      for (const { name } of services) this.#failures.delete(keyOf(target, name));
      await allDone(services.map(({ name }) => this.#stop(target, name)));
    });
  }

  /**
   * Sets no mark, unlike `stop`: a sandbox that ends halfway still brings these services back.
   * Containers of others are passed over and do not refuse the call.
   */
  async restart(target: ServiceTarget, plan: Pick<ServicesPlan, "run">, names: readonly string[]): Promise<void> {
    const services = plan.run.filter(({ name }) => names.includes(name));
    await this.containers.serialize(target, async () => {
      const states = await this.containers.states(target, services);
      const running = services.filter(({ name }) => states.get(name)!.running && !states.get(name)!.foreign);
      const stops = await Promise.allSettled(running.map(({ name }) => this.#stop(target, name)));
      // Only logged. A service that did not stop still runs, and `ensure` then leaves it alone
      // unless its network is stale.
      for (const stop of stops) if (stop.status === "rejected") this.#options.log(String(stop.reason));
    });
    // `ensure` queues for turns of its own, so it is called after this one has ended.
    await this.ensure(target, plan, "all", { names });
  }

  /**
   * Counting the run as told beforehand keeps an error exit caused by the stop from being held
   * against the data.
   */
  #stop(target: ServiceTarget, name: string): Promise<void> {
    // Some end with an error when they are asked to.
    this.#told.add(keyOf(target, name));
    return this.containers.stop(target, name);
  }

  async #facts(target: ServiceTarget, services: readonly RunService[]): Promise<Facts> {
    const [container, states, state] = await Promise.all([
      this.containers.sandbox(target),
      this.containers.states(target, services),
      this.containers.sandboxState(target),
    ]);
    // A snapshot: `#begin` decides from one such reading what is due, needs an image or has to be
    // made anew.
    return { sandbox: { ...container, ...state }, states };
  }

  /** Gives whether it runs now. Why not is kept for its status. */
  async #start(target: ServiceTarget, service: RunService, { sandbox, states }: Facts): Promise<boolean> {
    const { containers } = this;
    const { name } = service;
    const key = keyOf(target, name);
    const state = states.get(name)!;
    try {
      // One that never ran may have been made while Docker was ending.
      const isWhole = state.running || (state.startedAt !== null && (await this.#hasWholeData(target, state)));
      // Settings count only for a container that is not running. One that runs keeps its old
      // settings until `restart` has stopped it, and then arrives here with `running` false.
      const isOutdated = !isWhole || (!state.running && state.configHash !== service.configHash);
      // Exited with the hash `a1` while the plan says `b2`, a container is removed and made anew;
      // with `b2` it is simply started. One that runs on a stale network that is not gone needs a
      // restart, because Docker's start does nothing to a running container.
      if (!state.exists || isNetworkGone(state, sandbox) || isOutdated) {
        if (state.running) await this.#stop(target, name);
        if (state.exists) await containers.remove(target, name);
        await containers.create(target, service, sandbox.id);
        await containers.start(target, name);
      } else if (state.running) await containers.restart(target, name);
      else await containers.start(target, name);
      this.#failures.delete(key);
      // A new run has begun, so how it ends may be told again.
      this.#told.delete(key);
      return true;
    } catch (error) {
      this.#keepFailure(target, name, error);
      return false;
    }
  }

  /** What ended well has served. An error tells nothing here: whoever stopped the sandbox may have caused it. */
  #hasWholeData(target: ServiceTarget, { exitCode, finishedAt, name }: ServiceState): Promise<boolean> {
    return this.containers.dataIsWhole(target, name, { outcome: exitCode === 0 ? "served" : null, finishedAt });
  }

  /** Notes what a start tells of the service's data. Without an answer it is told again. */
  async #tell(target: ServiceTarget, name: string, run: ServiceRun): Promise<void> {
    const key = keyOf(target, name);
    if (this.#told.has(key)) return;
    // Added before the `await`, so that status calls running side by side do not tell the same run
    // twice.
    this.#told.add(key);
    try {
      await this.containers.dataIsWhole(target, name, run);
    } catch (error) {
      this.#options.log(`Could not note whether the data of ${name} is whole (${kindOf(error)}).`);
      this.#told.delete(key);
    }
  }

  /** Whether its container can be started, or made: one that is there needs no image to start. */
  async #hasImage(target: ServiceTarget, { configHash, image, name }: RunService, { sandbox, states }: Facts) {
    const state = states.get(name)!;
    const isFit = state.exists && !isNetworkGone(state, sandbox) && (state.running || state.configHash === configHash);
    // A question that fails counts as no image. The fetch that follows then meets the real error,
    // which is kept for the status.
    return isFit || this.containers.imagePresent(target, image).catch(() => false);
  }

  /** Gives whether it is there now. Why not is kept for the service's status. */
  async #fetchImage(target: ServiceTarget, { image, managed, name }: RunService): Promise<boolean> {
    const { containers } = this;
    const key = keyOf(target, name);
    this.#pulling.add(key);
    try {
      // Looked up and stored with no `await` in between, so two services that need the same image
      // cannot both begin to fetch it. `finally` belongs to the new fetch alone; once it has
      // ended, well or not, the next call fetches again.
      const fetching =
        this.#fetches.get(image) ??
        (managed?.dockerfile === undefined
          ? containers.pull(target, image)
          : containers.build(target, image, managed.dockerfile)
        ).finally(() => this.#fetches.delete(image));
      this.#fetches.set(image, fetching);
      await fetching;
      this.#failures.delete(key);
      return true;
    } catch (error) {
      this.#keepFailure(target, name, error);
      return false;
    } finally {
      this.#pulling.delete(key);
    }
  }

  /**
   * Only a `ServiceContainerError` has a text meant for the person. Any other error is logged by
   * its kind and shown in general words, but a full disk goes before both, since the person can do
   * something about it.
   */
  #keepFailure(target: ServiceTarget, name: string, error: unknown): void {
    const isTold = error instanceof ServiceContainerError;
    if (!isTold) this.#options.log(`Could not start the service ${name} (${kindOf(error)}).`);
    const isDiskFull = error instanceof Error && saysDiskFull(error.message);
    const told = isTold ? error.message : "Could not start the service.";
    this.#failures.set(keyOf(target, name), isDiskFull ? DOCKER_DISK_FULL : told);
  }

  /** Waits until none of the services is starting any more. With `probing` their checks are run now and again. */
  async #settle(target: ServiceTarget, services: readonly RunService[], probing: boolean): Promise<void> {
    const { now, readyWaitMs = READY_WAIT_MS, sleep } = this.#options;
    if (readyWaitMs <= 0) return;
    // One deadline for all, set by the slowest: with health waits of null and 90,000 and the
    // default of 60,000, each gets 90,000 ms.
    const waitMs = Math.max(readyWaitMs, ...services.map(({ healthWaitMs }) => healthWaitMs ?? 0));
    const deadline = now() + waitMs;
    const passes = async ({ healthCommand, name }: RunService) => {
      // Without a command there is nothing to probe, so such a service holds the wait until its
      // status changes.
      if (healthCommand === null || !(await this.containers.probe(target, name, healthCommand))) return false;
      await this.#tell(target, name, { outcome: "served", finishedAt: null });
      return true;
    };
    for (;;) {
      // If the status cannot be read, the empty list makes none look like starting, and the wait
      // ends quietly instead of failing a start that went through.
      const entries = await this.status(target, { run: [...services], notRun: [] }).catch(() => []);
      const starting = services.filter((_, index) => entries[index]?.status === "starting");
      if (starting.length === 0) return;
      // Passing once is enough. Docker's own health turns only at its next interval, which may be
      // long.
      if (probing && (await Promise.all(starting.map(passes))).every(Boolean)) return;
      const left = deadline - now();
      if (left <= 0) return;
      // With 120 ms left it sleeps 120 and not 500, and then looks one last time.
      await sleep(Math.min(READY_POLL_MS, left));
    }
  }
}

function isDue(state: ServiceState, sandbox: SandboxFacts, which: ServiceStarts): boolean {
  if (state.foreign) return false;
  // `all` takes whatever does not run, also what the person stopped. Otherwise only those count
  // that ended together with the sandbox.
  return which === "all" ? !state.running || isNetworkStale(state, sandbox) : endedWithSandbox(state, sandbox);
}

/** Waits for all, and then fails like the first that failed. */
async function allDone(work: Promise<void>[]): Promise<void> {
  // `Promise.all` would fail at once and end the turn while other containers are still being
  // stopped.
  const failure = (await Promise.allSettled(work)).find((result) => result.status === "rejected");
  if (failure) throw failure.reason;
}

/**
 * Built from the workspace and not the container: the service `db` of workspace `w1` is `w1:db`,
 * whichever container the sandbox has.
 */
function keyOf({ workspaceId }: ServiceTarget, service: string): string {
  return `${workspaceId}:${service}`;
}

function namesOf(services: readonly RunService[]): string[] {
  return services.map(({ name }) => name);
}
