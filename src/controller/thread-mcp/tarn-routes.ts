/*
 * Serves the Tarn tools behind a single POST route. A call must come from a running run; its turn
 * is looked up, the tool name checked and the arguments parsed by that tool's schema before the
 * handler gets turn, arguments and run. Handlers work through the controller's stores, and those
 * that steer or stop a thread first check that the turn's scope commissioned it. Errors that are
 * thrown on the way become HTTP statuses in the route, so handlers can simply throw.
 */
import { randomUUID } from "node:crypto";
import { z } from "zod";
import { COORDINATOR_BOT } from "#lib/bots/coordination-agents.ts";
import { tarnToolArgs } from "#lib/mcp/tools/coordination.ts";
import { authorOf } from "#lib/tarn/turn-briefing.ts";
import { cutText } from "#shared/cut-text.ts";
import { sentenceOf } from "../base/sentence-of.ts";
import type { Controller } from "../facade/controller.ts";
import { requestHash } from "../storage/canonical-json.ts";
import { steeringRunId } from "../storage/runs/derived-run-ids.ts";
import type { Run } from "../storage/runs/run.ts";
import { TarnRefused } from "../storage/tarn/refused.ts";
import { threadPath } from "../storage/tarn/thread-link.ts";
import type { TarnTurn } from "../storage/tarn/turn-queue.ts";
import type { Thread } from "../storage/threads/thread.ts";
import { selectThreadRows } from "../storage/threads/thread-rows.ts";
import { assertRunning } from "./host/callers.ts";
import { HttpError, parseBody } from "./host/http-error.ts";
import type { Route } from "./host/routes.ts";
import { toolRoute } from "./host/routes.ts";

/**
 * Also the LIMIT of the query behind the overview. A list of exactly 100 is reported as truncated,
 * since the query cannot tell whether more would follow.
 */
const MOST_THREADS = 100;
const MOST_PROMPT_CHARS = 2_000;
const MOST_PAGE_POSTS = 20;
const MOST_PAGE_CHARS = 80_000;

const QUEUED = "Direction queued; inspect the next worker activity to confirm it was applied.";
const QUEUED_BEHIND_QUESTION =
  "Direction queued, but the thread waits for the person's answer to a question and takes nothing in before that. Only they can answer, and only in the thread: tell them so, with its link.";
const NO_POST = "That post is not in this conversation.";

type TarnRoutesOptions = {
  controller: Pick<
    Controller,
    | "afterForumPost"
    | "database"
    | "forum"
    | "holds"
    | "notifyChanged"
    | "projects"
    | "runs"
    | "startTarnWorkstream"
    | "submitTarnMessage"
    | "tarn"
    | "tarnAutonomy"
    | "tarnScopes"
    | "tarnTurns"
    | "tarnWorkers"
    | "threads"
  >;
  /** Stops a run of any kind. */
  cancelRun(runId: string): Promise<unknown>;
};

/**
 * Ties each name in tarnToolArgs to a handler that takes the output of its schema. Adding a schema
 * without a handler, or changing one so that its handler no longer fits, fails to type-check.
 */
type Tools = {
  [Tool in keyof typeof tarnToolArgs]: (
    turn: TarnTurn,
    args: z.output<(typeof tarnToolArgs)[Tool]>,
    run: Run,
  ) => object | Promise<object>;
};

/**
 * Leaves args unknown because their shape depends on the tool. They are parsed a second time, by
 * the tool's own schema, once its name is known to exist.
 */
const callSchema = z.object({ tool: z.string().max(100), args: z.unknown() });

/** Lets a turn of Tarn look after the work of its scope: commission it, guide it, review it, and tell the person. */
export function tarnRoutes(options: TarnRoutesOptions): Route[] {
  const { tarn } = options.controller;
  const tools = tarnTools(options);
  return [
    toolRoute("POST /api/thread-mcp/local-tarn", async (caller, body) => {
      assertRunning(caller, "Only an active Tarn turn can coordinate work.");
      const { tool, args } = parseBody(callSchema, body);
      try {
        // Stands inside the try so that a refusal from the lookup gets its status below like those
        // of the handlers.
        const turn = tarn.forRun(caller.run.id);
        if (!isTool(tool)) throw new TarnRefused("Unknown Tarn tool.");
        // The cast is needed because the compiler cannot pair a union of schemas with a union of
        // handlers; indexing both by the same name keeps them matched. The await matters too:
        // without it a rejected handler would escape this catch.
        return await tools[tool](turn, parseBody(tarnToolArgs[tool], args) as never, caller.run);
      } catch (error) {
        // An error that already has a status, such as the 400 for bad arguments, passes unchanged.
        // Of the rest, a TarnRefused becomes 403 and anything else 409, for example an unknown
        // thread id.
        if (error instanceof HttpError) throw error;
        throw new HttpError(
          error instanceof TarnRefused ? 403 : 409,
          sentenceOf(error, "Tarn could not complete this action."),
        );
      }
    }),
  ];
}

function isTool(name: string): name is keyof typeof tarnToolArgs {
  // Looks at own keys alone, so an inherited name such as "toString" is no tool. The in operator
  // would let it through to the lookups.
  return Object.hasOwn(tarnToolArgs, name);
}

function tarnTools({ cancelRun, controller }: TarnRoutesOptions): Tools {
  const { database, forum, projects, runs, tarn, tarnAutonomy, tarnScopes, tarnTurns, tarnWorkers, threads } =
    controller;

  /** A thread that the turn may read. */
  const readable = (turn: TarnTurn, threadId: string): Thread => {
    const thread = threads.get(threadId);
    // Throws for a project outside the turn's conversation. It comes before the check for internal
    // threads, so a foreign thread is refused for its project whatever its kind.
    tarn.authorizedProject(turn, thread.projectId);
    const isInternal = database.sqlite.prepare("SELECT 1 FROM threads WHERE id = ? AND agent_slug IS NOT NULL");
    if (isInternal.get(threadId)) throw new TarnRefused("That is an internal agent thread.");
    return thread;
  };
  // A thread without a worker record yields undefined here, which equals no scope key, so it
  // counts as not commissioned.
  const isOwn = ({ scopeKey }: TarnTurn, threadId: string) => tarnWorkers.ofThread(threadId)?.scopeKey === scopeKey;
  const assertOwn = (turn: TarnTurn, threadId: string) => {
    // Checked first so that a thread the turn may not even read gets that refusal, and not the one
    // below, which says that it may be read.
    readable(turn, threadId);
    if (!isOwn(turn, threadId))
      throw new TarnRefused(
        "This conversation did not commission that thread. You may read it but cannot steer or stop it.",
      );
  };

  return {
    tarn_overview(turn) {
      const scope = tarnScopes.scopeOf(turn);
      // Null stands for no limit to one project: ifnull(?, project_id) in the query then compares
      // the column with itself. The filter on projects below does the same with scope.projectId ??
      // id.
      const listed = selectThreadRows(controller, IS_LISTED, scope.projectId ?? null);
      return {
        projects: projects
          .list()
          .filter(({ id, removedAt }) => !removedAt && id === (scope.projectId ?? id))
          .map(({ id, name }) => ({ id, name })),
        threads: listed.map(({ id, latestRun, liveRunCount, projectId, title }) => ({
          id,
          projectId,
          title,
          latestRun: latestRun && { ...latestRun, prompt: cutText(latestRun.prompt, MOST_PROMPT_CHARS) },
          liveRunCount,
        })),
        autonomy: tarnAutonomy.view(scope),
        work: tarn.overview(scope),
        team: tarn.team(scope),
        truncated: listed.length === MOST_THREADS,
      };
    },

    tarn_read_conversation({ topicId }, { beforePostId, postId }) {
      const { posts, title } = forum.get(topicId!, null);
      const placeOf = (wanted: string) => {
        const place = posts.findIndex(({ id }) => id === wanted);
        if (place < 0) throw new TarnRefused(NO_POST);
        return place;
      };
      // An exclusive end: the page stops just before the named post, so following nextBeforePostId
      // repeats none. Without it the page ends at the newest post.
      const end = beforePostId ? placeOf(beforePostId) : posts.length;
      // A postId wins over beforePostId and gives a page of that single post, from wherever it
      // stands in the conversation.
      const wanted = postId ? [posts[placeOf(postId)]!] : posts.slice(0, end);
      const page: typeof posts = [];
      let room = MOST_PAGE_CHARS;
      // Walks from newest to oldest and puts each post in front, so the page is filled from its
      // recent end yet reads oldest first.
      for (const post of wanted.toReversed()) {
        room -= post.body.length;
        // The first post is taken whatever its length, so paging moves on even past a body of
        // 90,000 characters. With bodies of 50,000 and 40,000 the second brings room to -10,000
        // and is left for the next page.
        if (page.length === MOST_PAGE_POSTS || (page.length > 0 && room < 0)) break;
        page.unshift(post);
      }
      return {
        topicId,
        title,
        posts: page.map((post) => ({
          id: post.id,
          author: authorOf(post),
          body: post.body,
          createdAt: post.createdAt,
        })),
        nextBeforePostId: page.length < wanted.length ? page[0]!.id : null,
      };
    },

    async tarn_start_thread(_turn, args, { id: callerRunId, intent }) {
      // The hash covers the arguments as parsed, without the engine filled in from the caller or
      // the new threadId, so a repeated call hashes the same. On a replay the id drawn here goes
      // unused, which is why the answer takes its ids from the result.
      const { firstRun, replay, thread } = await controller.startTarnWorkstream({
        ...args,
        engineId: args.engineId ?? intent.engineId!,
        requestHash: requestHash(args),
        callerRunId,
        threadId: randomUUID(),
      });
      return { threadId: thread.id, runId: firstRun.id, link: threadPath(thread.id), replay };
    },

    tarn_read_thread(turn, { maxChars, threadId }, { id: callerRunId }) {
      const { id, projectId, title } = readable(turn, threadId);
      // Commissioned threads are read through their worker record. Others that the turn may read
      // get the summary of recent prompts built below.
      if (isOwn(turn, threadId)) return tarnWorkers.read({ callerRunId }, threadId, maxChars);
      const listed = tarnWorkers.recentPrompts(threadId, maxChars);
      // The limit applies to the whole JSON text, so a cut answer may no longer parse as JSON;
      // truncated tells the reader so. The newest run comes first in the list, and without runs
      // latestRunId is null.
      const text = JSON.stringify({ runs: listed, thread: { id, title, projectId } });
      return {
        latestRunId: listed[0]?.id ?? null,
        text: cutText(text, maxChars),
        truncated: text.length > maxChars,
        link: threadPath(threadId),
      };
    },

    async tarn_message_thread(turn, { requestKey, ...message }, { id: callerRunId }) {
      assertOwn(turn, message.threadId);
      // Deriving the id from scope, thread and key makes a repeated call name the same run, which
      // is how a replay is recognised. The key is kept out of message, as its work is done here.
      const runId = steeringRunId(turn.scopeKey, message.threadId, requestKey);
      const { replay } = await controller.submitTarnMessage({ ...message, callerRunId, runId });
      if (replay) return { runId, replay };
      const isAsking = threads.row(message.threadId).latestRun?.pendingAsk;
      return { runId, queued: true, note: isAsking ? QUEUED_BEHIND_QUESTION : QUEUED };
    },

    async tarn_stop_thread(turn, { expectedLatestRunId, reason, threadId }) {
      assertOwn(turn, threadId);
      // Compared with the newest run, so a stop decided on an outdated reading is refused instead
      // of ending work that the caller has not seen.
      if (runs.listPrompts(threadId).at(-1)?.id !== expectedLatestRunId)
        throw new TarnRefused("This thread has newer direction. Read it again before stopping it.");
      // Marks the workstream stopped before the first await, so it already counts as stopped while
      // the cancellations are pending.
      tarnWorkers.stop(threadId);
      // Collected once, before cancelling changes what is live. The length therefore counts the
      // runs asked to stop, not those that have already ended.
      const live = runs.liveIds(threadId);
      for (const runId of live) await cancelRun(runId);
      controller.notifyChanged(threadId);
      return { cancellationRequested: live.length, reason };
    },

    tarn_review_thread(_turn, review, { id: callerRunId }) {
      const reviewed = tarnWorkers.review({ callerRunId }, review);
      // Reached only when the review did not throw, so a refused one announces no change.
      controller.notifyChanged(review.threadId);
      return reviewed;
    },

    tarn_reply({ topicId }, { markdown }, { id: sourceRunId }) {
      // Must be read before posting. Afterwards the new post could itself be found as the run's
      // reply, and a first reply would look like a replay. If the forum hands back the id found
      // here, nothing new was posted.
      const earlier = tarnTurns.replyOf(sourceRunId);
      const author = { botSlug: COORDINATOR_BOT };
      const { postId, summons } = forum.reply({ topicId: topicId!, body: markdown, author, sourceRunId });
      controller.afterForumPost(topicId!, summons);
      return postId === earlier ? { postId, replay: true } : { postId };
    },
  };
}

/** The person's threads, in one project or in all that they have, last changed first. */
const IS_LISTED = `threads.id IN (
  SELECT threads.id FROM threads JOIN projects ON projects.id = project_id
  WHERE agent_slug IS NULL AND archived_at IS NULL AND removed_at IS NULL AND internal_kind IS NULL
    AND project_id = ifnull(?, project_id)
  ORDER BY threads.updated_at DESC, threads.id LIMIT ${MOST_THREADS})`;
