import type { Log } from "#lib/log.ts";
import { TimeLimit } from "#shared/time-limit.ts";
import type { Settings } from "../../storage/settings.ts";

const TIER_REFRESH_MS = 2 * 60 * 60_000;
/** Doubles with each failure: a setup that cannot work without the person's secrets would keep the machine busy for ever. */
const RETRY_MS = 5 * 60_000;
const TICK_MS = 60_000;
/** After a night the images of all projects are old, and the person has other plans for the machine. */
const BETWEEN_OLD_MS = 10 * 60_000;
/** How long the run side lets the start settle before the first look. */
export const TIER_REFRESH_LAUNCH_DELAY_MS = 45_000;

type TierRefreshOptions = {
  /** The ids of the projects that are not removed. */
  projects(): string[];
  settings: Pick<Settings, "get" | "set">;
  /** Without Docker nothing is built, and nothing has failed. */
  dockerRuns(): Promise<boolean>;
  /** Gives whether the project's images are up to date now. */
  build(projectId: string): Promise<boolean>;
  log: Log;
};

/** Keeps the images of all projects fresh, so that the next thread does not wait for one. */
export class TierRefresh {
  readonly #options: TierRefreshOptions;
  /** When each project's last refresh failed, and how often they did since one did not. */
  readonly #failures = new Map<string, { at: number; count: number }>();
  #pause: TimeLimit | null = null;
  /** When the last image was refreshed that was there and old. */
  #oldRefreshedAt = Number.NEGATIVE_INFINITY;
  #pass: Promise<void> | null = null;
  #closed = false;

  constructor(options: TierRefreshOptions) {
    this.#options = options;
  }

  /** Looks after the delay, and every minute from then on. */
  start(firstAfterMs = 0): void {
    if (this.#closed || this.#pause) return;
    const look = () => {
      void this.tick();
      this.#pause = new TimeLimit(TICK_MS, look).unref();
    };
    this.#pause = new TimeLimit(firstAfterMs, look).unref();
  }

  /** Refreshes the projects that are due, one after another. It joins a pass that is under way. */
  tick(): Promise<void> {
    if (this.#closed) return Promise.resolve();
    this.#pass ??= this.#refresh().finally(() => {
      this.#pass = null;
    });
    return this.#pass;
  }

  /** Begins no further refresh. */
  close(): void {
    this.#closed = true;
    this.#pause?.stop();
  }

  async #refresh(): Promise<void> {
    const { log, projects } = this.#options;
    try {
      for (const projectId of projects()) {
        if (this.#closed) return;
        if (this.#isDue(projectId)) await this.#refreshProject(projectId);
      }
    } catch (error) {
      log("Could not check the project sandbox bases.", error);
    }
  }

  #isDue(projectId: string): boolean {
    const age = (at: unknown) => (typeof at === "number" ? Date.now() - at : Number.POSITIVE_INFINITY);
    const sinceRefresh = age(this.#options.settings.get(settingOf(projectId)));
    const isFresh = sinceRefresh >= 0 && sinceRefresh < TIER_REFRESH_MS;
    const isOld = Number.isFinite(sinceRefresh);
    if (isOld && performance.now() - this.#oldRefreshedAt < BETWEEN_OLD_MS) return false;
    const { at, count } = this.#failures.get(projectId) ?? { at: null, count: 1 };
    return !isFresh && age(at) >= Math.min(RETRY_MS * 2 ** (count - 1), TIER_REFRESH_MS);
  }

  async #refreshProject(projectId: string): Promise<void> {
    const { build, dockerRuns, log, settings } = this.#options;
    if (!(await dockerRuns())) return;
    if (settings.get(settingOf(projectId)) !== undefined) this.#oldRefreshedAt = performance.now();
    let isBuilt = false;
    try {
      isBuilt = await build(projectId);
    } catch (error) {
      log("Could not refresh the project sandbox bases.", error);
    }
    if (!isBuilt) {
      if (!(await dockerRuns())) return;
      const { count } = this.#failures.get(projectId) ?? { count: 0 };
      this.#failures.set(projectId, { at: Date.now(), count: count + 1 });
      return;
    }
    settings.set(settingOf(projectId), Date.now());
    this.#failures.delete(projectId);
  }
}

function settingOf(projectId: string): string {
  return `sandbox-tiers.source-refresh.v1:${projectId}`;
}
