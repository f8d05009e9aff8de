/*
 * Builds Tarn's stores in the order in which they need each other and hands them out under the
 * names that callers use. Clock, scopes, topics and turns come first and are shared by all that
 * follows. Autonomy, conversation and workers are then built on that common base, so they see the
 * same queue and the same time.
 */
import type { Database } from "../database.ts";
import type { ForumAttachments } from "../forum/attachments.ts";
import type { LocalForum } from "../forum/forum.ts";
import type { LocalForumMentions } from "../forum/mentions.ts";
import type { LocalGoals } from "../goals/goals.ts";
import type { Projects } from "../projects.ts";
import type { Runs } from "../runs/runs.ts";
import type { LocalThreadWakeups } from "../thread-wakeups.ts";
import type { Threads } from "../threads/threads.ts";
import { LocalTarnAutonomy } from "./autonomy.ts";
import type { RunPrices } from "./budget.ts";
import { TarnClock } from "./clock.ts";
import { LocalTarn } from "./local-tarn.ts";
import { LocalTarnWorkers } from "./local-tarn-workers.ts";
import { ScopeTopics } from "./scope-topics.ts";
import { TarnScopes } from "./scopes.ts";
import { TurnQueue } from "./turn-queue.ts";

type TarnGround = {
  database: Database;
  projects: Projects;
  runs: Runs;
  threads: Threads;
  goals: LocalGoals;
  wakeups: LocalThreadWakeups;
  forum: LocalForum;
  forumMentions: LocalForumMentions;
  forumAttachments: ForumAttachments;
  prices: RunPrices;
};

/** The stores of the application's own agent, each built on those before it. */
export function openTarnStores(ground: TarnGround, now?: () => number) {
  // Without a given function the clock falls back to the system's time; a test can pass its own to
  // move time on.
  const clock = new TarnClock(now);
  const scopes = new TarnScopes(ground);
  const topics = new ScopeTopics({ ...ground, scopes });
  const turns = new TurnQueue({ ...ground, clock });
  const base = { ...ground, clock, scopes, topics, turns };
  const autonomy = new LocalTarnAutonomy(base);
  // Autonomy must exist by now, since the conversation asks it whether a scope is active or
  // blocked.
  const tarn = new LocalTarn({ ...base, autonomy });
  const workers = new LocalTarnWorkers({ ...base, autonomy, tarn });
  return { tarnScopes: scopes, tarnTurns: turns, tarnAutonomy: autonomy, tarn, tarnWorkers: workers };
}
