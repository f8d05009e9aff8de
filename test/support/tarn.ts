import { randomUUID } from "node:crypto";
import { vi } from "vitest";
import type { TarnScope } from "#ipc/tarn.ts";
import { DEFAULT_TARN_AUTONOMY, type TarnAutonomySettings } from "#ipc/tarn-autonomy.ts";
import { COORDINATOR_BOT } from "#lib/bots/coordination-agents.ts";
import { ForumAttachments } from "../../src/controller/storage/forum/attachments.ts";
import { LocalGoals } from "../../src/controller/storage/goals/goals.ts";
import { openTarnStores } from "../../src/controller/storage/tarn/open-tarn-stores.ts";
import type { Commission } from "../../src/controller/storage/tarn/worker-contracts.ts";
import { LocalThreadWakeups } from "../../src/controller/storage/thread-wakeups.ts";
import { temporaryForum } from "./forum.ts";
import { setClock } from "./model-catalog.ts";

const MINUTE = 60_000;

/** Tarn's stores at a time that the test sets, with one project in which Tarn is on. Its runs cost what the test says. */
export async function temporaryTarn() {
  setClock("2026-01-01T08:00:00Z");
  const stores = await temporaryForum();
  const { clock, database, forum, mentions, projectId, runs } = stores;
  const goals = new LocalGoals(database);
  const wakeups = new LocalThreadWakeups(database);
  /** In dollars; null for one that nobody can tell. */
  const costs = new Map<string, number | null>();
  const known = (ids: readonly string[]) => ids.filter((id) => costs.has(id));
  const tarnStores = openTarnStores({
    ...stores,
    goals,
    wakeups,
    forumMentions: mentions,
    forumAttachments: new ForumAttachments(database, () => {}),
    prices: {
      costsForRuns: () => new Map(),
      effectiveForRuns: (ids) =>
        new Map(known(ids).map((id) => [id, { costUsd: costs.get(id) ?? 0, unknownCosts: Number(!costs.get(id)) }])),
    },
  });
  const { tarn, tarnAutonomy, tarnScopes, tarnTurns, tarnWorkers } = tarnStores;
  forum.onPost = (post) => {
    tarn.recordPost(post);
    return mentions.recordForPost(post);
  };
  const scope: TarnScope = { projectId };
  const scopeKey = tarnScopes.key(scope);
  await tarnScopes.enable(scope);

  const topicId = () => tarnScopes.ofKey(scopeKey)!.topicId!;
  const pass = (minutes: number) => {
    clock.now = Date.now() + minutes * MINUTE;
    vi.setSystemTime(clock.now);
  };
  pass(0);

  return {
    ...stores,
    ...tarnStores,
    goals,
    wakeups,
    costs,
    scope,
    scopeKey,
    /** Lets time go by. */
    pass,
    /** Changes what Tarn may do in the project. */
    allow: (settings: Partial<TarnAutonomySettings>) =>
      tarnAutonomy.set(scope, { ...DEFAULT_TARN_AUTONOMY, state: "active", ...settings }),
    /** Posts a message of the person to Tarn. */
    send: (body: string, requestId: string = randomUUID()) => tarn.send({ ...scope, requestId, body }),
    /** Starts the next turn and gives its run, or null when none may start. */
    begin(): string | null {
      const [turn] = tarnTurns.candidates();
      if (!turn) return null;
      const seen = tarnTurns.newestRow(turn.scopeKey);
      const bind = (threadId: string, runId: string) => {
        tarnTurns.bind(turn.id, threadId, runId);
        tarnAutonomy.started(turn, seen);
      };
      const { firstRun } = stores.start({ projectId: turn.projectId }, { agent: { slug: COORDINATOR_BOT, bind } });
      runs.transition(firstRun.id, "running");
      return firstRun.id;
    },
    /** Ends a turn's run as the run side does, after what it posted. */
    end(runId: string, { reply, error }: { reply?: string; error?: string } = {}) {
      const { topicId } = tarnTurns.ofRun(runId)!;
      const author = { botSlug: COORDINATOR_BOT };
      if (reply) forum.reply({ topicId: topicId!, body: reply, author, sourceRunId: runId });
      runs.transition(runId, error ? "error" : "done", error);
      tarnAutonomy.settled(runId);
      tarnTurns.end(runId, reply && !error ? null : (error ?? "No reply."));
    },
    /** Lets a turn's run commission a worker, and gives the worker's first run. */
    commission(callerRunId: string, commission: Partial<Commission> = {}) {
      const intent = { prompt: "Build it" };
      return stores.start(
        { intent },
        {
          kind: "tarn-work",
          accepted: (threadId) =>
            tarnWorkers.register({
              callerRunId,
              threadId,
              title: "Job",
              prompt: intent.prompt,
              requestKey: threadId,
              requestHash: "hash",
              ...commission,
            }),
        },
      ).firstRun;
    },
    topicId,
    /** The posts of Tarn's conversation, oldest first. */
    posts: () => forum.get(topicId(), null).posts.map(({ body }) => body),
  };
}
