/*
 * Aborts a signal when an agent's turn falls silent, runs too long or loses its parent. Two limits
 * run side by side: `bump` restarts the one for silence, while the one for the wall clock goes on
 * and, when it runs out, either ends the turn or is replaced by a shorter one. All ends go through
 * `fire`, which keeps the reason and the figures for whoever sees the abort.
 */
import { TimeLimit } from "#shared/time-limit.ts";
import type { Log } from "../log.ts";

export const SUBAGENT_SILENCE_MS = 180_000;
export const SUBAGENT_MAX_WALL_MS = 900_000;
/** Who was active this recently is still at work. */
export const SUBAGENT_ACTIVITY_GRACE_MS = 120_000;
/**
 * The default cap is twice the budget but at most this, so a budget of 15 minutes gives 30 and one
 * of 50 gives 60.
 */
export const SUBAGENT_HARD_WALL_MS = 3_600_000;

export type WatchdogReason = "silence" | "wall-clock" | "wall-clock-hard" | "parent";

export type WatchdogDetail = {
  elapsedMs: number;
  budgetMs: number;
  hardCapMs: number;
  silenceMs: number;
  lastActivityAgeMs: number;
};

export type WatchdogOptions = {
  parentSignal?: AbortSignal | undefined;
  silenceMs?: number;
  maxWallMs?: number;
  activityGraceMs?: number;
  /** How long an agent that stays active may go past its budget. */
  hardCapMs?: number;
  log?: Log;
};

export type Watchdog = {
  /** Aborted when the turn must end. */
  signal: AbortSignal;
  /** The agent gave a sign of life. */
  bump(): void;
  /** The turn has ended. */
  stop(): void;
  reason(): WatchdogReason | undefined;
  detail(): WatchdogDetail | undefined;
};

/** Watches over a turn of an agent, which may fall silent or take too long. */
export function createSubagentWatchdog({
  parentSignal,
  silenceMs = SUBAGENT_SILENCE_MS,
  maxWallMs: budgetMs = SUBAGENT_MAX_WALL_MS,
  activityGraceMs = SUBAGENT_ACTIVITY_GRACE_MS,
  hardCapMs: givenCapMs = Math.min(SUBAGENT_HARD_WALL_MS, 2 * budgetMs),
  log = () => {},
}: WatchdogOptions): Watchdog {
  // A cap below the budget is raised to it, so the budget is always granted in full.
  const hardCapMs = Math.max(budgetMs, givenCapMs);
  const abort = new AbortController();
  let asleepMs = 0;
  // Time that a wall-clock limit reports as lost is taken off, so that it counts neither as
  // elapsed nor as inactivity.
  const timeAwake = () => performance.now() - asleepMs;
  const startedAt = timeAwake();
  let activeAt = startedAt;
  let isOver = false;
  let fired: { reason: WatchdogReason; detail: WatchdogDetail } | undefined;

  const detail = (): WatchdogDetail => {
    const now = timeAwake();
    const elapsedMs = Math.round(now - startedAt);
    return { elapsedMs, budgetMs, hardCapMs, silenceMs, lastActivityAgeMs: Math.round(now - activeAt) };
  };
  const stop = () => {
    isOver = true;
    silence.stop();
    wall.stop();
    parentSignal?.removeEventListener("abort", endWithParent);
  };
  // The order matters: the reason is stored before the abort, since listeners run at once and may
  // ask for it. Stopping first keeps the other limit and the parent from firing as well.
  const fire = (reason: WatchdogReason) => {
    stop();
    fired = { reason, detail: detail() };
    abort.abort();
  };
  const endWithParent = () => fire("parent");
  // Inactivity is checked before the cap, so an idle agent at the cap is reported as "wall-clock".
  const endOrExtend = () => {
    const { elapsedMs, lastActivityAgeMs } = detail();
    if (lastActivityAgeMs > activityGraceMs) return fire("wall-clock");
    if (elapsedMs >= hardCapMs) return fire("wall-clock-hard");
    log("sub-agent past its wall-clock budget but still active — extending toward the hard ceiling", {
      evt: "desktop.subagent.wall_clock_extended",
      budgetMs,
      hardCapMs,
      elapsedMs,
      lastActivityAgeMs,
    });
    // The last extension is cut to what is left: at minute 29 of 30 it lasts one minute, not two.
    wall = limitTo(Math.min(activityGraceMs, hardCapMs - elapsedMs));
  };

  const onWake = (lostMs: number) => {
    asleepMs += lostMs;
  };
  const limitTo = (ms: number) => new TimeLimit(ms, endOrExtend, onWake).unref();
  const silence = new TimeLimit(silenceMs, () => fire("silence")).unref();
  let wall = limitTo(budgetMs);
  parentSignal?.addEventListener("abort", endWithParent);
  // A signal that is already aborted sends no further event. This has to come after both limits
  // exist, because `stop` uses them.
  if (parentSignal?.aborted) endWithParent();

  return {
    signal: abort.signal,
    bump() {
      if (isOver) return;
      activeAt = timeAwake();
      silence.restart();
    },
    stop,
    reason: () => fired?.reason,
    // These are the figures from the moment it fired; a turn that was merely stopped has none.
    detail: () => fired?.detail,
  };
}

/** Watches over a turn that gets its time and no more, however active it is. */
export function oneShotWatchdog({
  signal,
  limits: { silenceMs, maxWallMs },
}: {
  signal?: AbortSignal | undefined;
  limits: { silenceMs: number; maxWallMs: number };
}): Watchdog {
  // With the cap equal to the budget, the first expiry of the wall clock ends the turn and nothing
  // is extended.
  return createSubagentWatchdog({ parentSignal: signal, silenceMs, maxWallMs, hardCapMs: maxWallMs });
}
