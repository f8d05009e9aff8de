/*
 * Puts together, on each call, what can be shown of the work: per topic through `overview` and
 * `workState`, per thread through `team`. Both start from the kept workstreams and join them with
 * the current thread, its latest run and, for topics, the goal and the forum mentions. Nothing is
 * cached and its own queries only read, so the answer is as fresh as the tables.
 */
import type { TarnOverview, TarnScope, TarnTeam, TarnTopicWork, TarnWorker, TarnWorkstream } from "#ipc/tarn.ts";
import { forumWorkNextStep, forumWorkStatus } from "#shared/forum/work-status.ts";
import { deriveBoardStateDetails } from "#shared/product/board-state/board-state.ts";
import type { Connection } from "../connection.ts";
import type { Database } from "../database.ts";
import type { ForumMention, LocalForumMentions } from "../forum/mentions.ts";
import { isHeldForPerson } from "../forum/mentions.ts";
import type { LocalGoals } from "../goals/goals.ts";
import type { Runs } from "../runs/runs.ts";
import type { ThreadRow } from "../threads/thread-rows.ts";
import type { Threads } from "../threads/threads.ts";
import type { Conversation } from "./conversation.ts";
import type { TarnScopes } from "./scopes.ts";
import type { Workstream } from "./workstreams.ts";
import { isKept, selectWorkstreams } from "./workstreams.ts";

/**
 * The queries ask for one row more than either limit, which tells a full list from a cut one: 101
 * topics give 100 and `truncated`, exactly 100 do not.
 */
const MOST_TOPICS = 100;
const MOST_WORKERS = 50;

export type TopicWorkOptions = {
  database: Database;
  scopes: TarnScopes;
  forumMentions: LocalForumMentions;
  goals: LocalGoals;
  runs: Runs;
  threads: Threads;
  conversation: Conversation;
};

/** Where the work stands that was talked about in the forum, and who is at it. */
export class TopicWork {
  readonly #options: TopicWorkOptions;
  readonly #sqlite: Connection;

  constructor(options: TopicWorkOptions) {
    this.#options = options;
    this.#sqlite = options.database.sqlite;
  }

  /** The topics of a scope, those with the newest posts first, each with its work. */
  overview(scope: TarnScope): TarnOverview {
    // Called for its refusal alone: a project that is not there throws before anything is read.
    this.#options.scopes.scope(scope);
    // With null, `ifnull` compares the column with itself, so the device's scope gets the topics
    // of all projects not removed.
    const topics = this.#sqlite
      .prepare(
        `SELECT topic.id, project_id AS projectId, name AS projectName, title, last_post_at AS updatedAt
         FROM forum_topics AS topic JOIN projects ON projects.id = project_id
         WHERE removed_at IS NULL AND project_id = ifnull(?, project_id)
         ORDER BY last_post_at DESC, topic.rowid DESC LIMIT ${MOST_TOPICS + 1}`,
      )
      .all(scope.projectId ?? null) as Omit<TarnOverview["topics"][number], "work">[];
    return {
      truncated: topics.length > MOST_TOPICS,
      topics: topics.slice(0, MOST_TOPICS).map((topic) => ({ ...topic, work: this.workState(topic.id) })),
    };
  }

  workState(topicId: string): TarnTopicWork {
    const { conversation, forumMentions, scopes } = this.#options;
    // Here the stopped or dismissed threads that `IS_SHOWN` lets through are included, with a
    // status of their own.
    const workstreams = selectWorkstreams(this.#sqlite, `topic_id = ? AND ${IS_SHOWN}`, topicId).map((worker) =>
      this.#workstream(worker),
    );
    // Null unless the topic is a scope's own conversation. In other topics the lead therefore
    // never counts as working.
    const scope = scopes.ofTopic(topicId);
    const leadWorking =
      scope !== null && this.#isProjectThere(scope.projectId) && conversation.isWorking(scope.scopeKey);
    const closed = this.#isClosed(topicId);
    const turns = forumMentions.forTopic(topicId);
    // Closing a topic silences the mentions held for the person, but not a workstream that awaits
    // input: that thread still stands still until it is answered.
    const needsYou =
      workstreams.some(({ status }) => status === "awaiting_input") || (!closed && turns.some(isHeldForPerson));
    const status = forumWorkStatus({
      closed,
      needsYou,
      leadWorking,
      specialistWorking: turns.some(isUnderWay),
      workstreams,
    });
    return {
      status,
      nextStep: forumWorkNextStep(status),
      leadWorking,
      needsYou,
      requests: [],
      goal: null,
      workstreams,
    };
  }

  /** The threads that Tarn commissioned, the last changed first. */
  team(scope: TarnScope): TarnTeam {
    this.#options.scopes.scope(scope);
    // The order and the limit travel inside the condition, which works only while
    // `selectWorkstreams` puts it at the end of its query.
    const workers = selectWorkstreams(
      this.#sqlite,
      `${IS_SHOWN} AND thread_id IN (
         SELECT threads.id FROM threads JOIN projects ON projects.id = project_id
         WHERE removed_at IS NULL AND project_id = ifnull(?, project_id))
       ORDER BY (SELECT updated_at FROM threads WHERE id = thread_id) DESC, rowid DESC LIMIT ${MOST_WORKERS + 1}`,
      scope.projectId ?? null,
    );
    return {
      truncated: workers.length > MOST_WORKERS,
      workers: workers.slice(0, MOST_WORKERS).map((worker) => this.#worker(worker)),
    };
  }

  /**
   * A workstream without a goal gets null for state and budget and an empty list of criteria. The
   * summary carries only the latest run's error, so it is null after a run without one.
   */
  #workstream(worker: Workstream): TarnWorkstream {
    const { goals, threads } = this.#options;
    const thread = threads.row(worker.threadId);
    const goal = worker.goalId ? goals.find(worker.goalId) : null;
    return {
      threadId: thread.id,
      latestRunId: thread.latestRun?.id ?? null,
      title: thread.title,
      itemStatus: worker.stopped ? "dismissed" : worker.reviewState,
      createdAt: worker.createdAt,
      status: this.#status(worker, thread),
      branchName: thread.baseBranch,
      previewUrl: null,
      summary: thread.latestRun?.error ?? null,
      goalState: goal?.state ?? null,
      budgetUsd: goal?.budgetUsd ?? null,
      criteria: goal?.criteria.map(({ text, status }) => ({ text, status })) ?? [],
    };
  }

  /**
   * The first match wins, so the order is the rule. A resolved thread with an open question is
   * "awaiting_input" and one at work is "running"; only at rest is it "accepted", even if its last
   * run failed. An open thread at rest is "ready_for_review" after a run that is done, and
   * "needs_attention" after any other or none.
   */
  #status({ stopped, reviewState }: Workstream, { goesOn, latestRun }: ThreadRow): TarnWorkstream["status"] {
    if (reviewState === "dismissed" || stopped) return "dismissed";
    if (latestRun?.pendingAsk) return "awaiting_input";
    if (goesOn) return "running";
    // Whatever the person has asked there since is theirs, and needs no further review.
    if (reviewState === "resolved") return "accepted";
    return latestRun?.status === "done" ? "ready_for_review" : "needs_attention";
  }

  #worker({ scopeKey, threadId, topicId, reviewState }: Workstream): TarnWorker {
    const { runs, scopes, threads } = this.#options;
    const { goesOn, latestRun, projectId, title } = threads.row(threadId);
    const attention = attentionOf(latestRun);
    // Without a run both stay undefined and the model becomes null. Where a run names no model,
    // its engine's id stands in.
    const { model, engineId } = latestRun ? runs.get(latestRun.id).intent : {};
    // The owner is null for work commissioned from the device's scope, although the thread lies in
    // a project. The board knows a running run as "streaming", and counts it as active only when
    // `goesOn` is "working", whereas `#status` accepts any value that is set.
    return {
      id: threadId,
      title,
      projectName: this.#projectName(projectId),
      ownerProjectId: scopes.scopeOf({ scopeKey }).projectId ? projectId : null,
      reviewState,
      boardState: deriveBoardStateDetails({
        attention: attention && { kind: attention.kind, ...(attention.need && { need: attention.need }) },
        latestStatus: latestRun && (latestRun.status === "running" ? "streaming" : latestRun.status),
        hasActiveRun: goesOn === "working",
      }).state,
      attention,
      activity: latestRun?.error ?? null,
      model: model ?? engineId ?? null,
      reasoningLevel: null,
      topicId,
    };
  }

  /**
   * A topic that does not exist counts as not closed.
   */
  #isClosed(topicId: string): boolean {
    const topic = this.#sqlite.prepare("SELECT state FROM forum_topics WHERE id = ?").get(topicId);
    return topic?.["state"] === "closed";
  }

  #isProjectThere(projectId: string): boolean {
    const project = this.#sqlite.prepare("SELECT 1 FROM projects WHERE id = ? AND removed_at IS NULL").get(projectId);
    return project !== undefined;
  }

  /**
   * Expects the project's row to exist; `team` ensures it by joining the threads with their
   * projects.
   */
  #projectName(projectId: string): string {
    return this.#sqlite.prepare("SELECT name FROM projects WHERE id = ?").get(projectId)!["name"] as string;
  }
}

/**
 * Stands below the class but is read only inside its methods, which run after the module has
 * loaded.
 */
const IS_SHOWN = isKept("tarn_workstreams");

/**
 * A mention that still waits for its start counts too, so the topic shows work from the moment
 * somebody is called.
 */
const isUnderWay = ({ status }: ForumMention) => status === "pending" || status === "running";

/**
 * An open question goes before everything else. A need is passed on only from a run that is done:
 * one that failed with `attention` set gives null here, and its error shows as the activity
 * instead.
 */
function attentionOf(run: ThreadRow["latestRun"]): TarnWorker["attention"] {
  if (run?.pendingAsk) return { kind: run.pendingAsk };
  return run?.status === "done" && run.attention ? { kind: "response", need: run.attention } : null;
}
