import { randomUUID } from "node:crypto";
import type { SQLInputValue } from "node:sqlite";
import type { RunStatus } from "#ipc/runs.ts";
import type { ForumAuthor } from "#lib/forum/author.ts";
import { botSlugOf } from "#lib/forum/author.ts";
import {
  answerReturnsTo,
  decideBotMentionFrom,
  HELD_FOR_PERSON,
  mentionDepthFrom,
  mentionHandlesForPost,
} from "#lib/forum-agents/governor.ts";
import type { MentionStatus, MentionTriggerKind } from "#lib/forum-agents/schema.ts";
import { CLAIM_LEASE_MS, forumAgentsDisabled } from "#lib/forum-agents/schema.ts";
import type { SummoningPost, Summons } from "#lib/forum-agents/summons.ts";
import { NO_SUMMONS } from "#lib/forum-agents/summons.ts";
import type { ForumAgentSlug } from "#shared/forum-agents/roster.ts";
import { isForumAgentSlug } from "#shared/forum-agents/roster.ts";
import type { Connection } from "../connection.ts";
import type { Database } from "../database.ts";
import { IS_ENDED } from "../runs/run-kinds.ts";
import { authorColumns } from "./author-columns.ts";

const DAY_MS = 24 * 60 * 60_000;
const MOST_COUNTED_POSTS = 50;
const MOST_STARTABLE = 25;

/** One summons of a specialist by a post, with what became of it. */
export type ForumMention = {
  id: string;
  projectId: string;
  topicId: string;
  /** The summoning post. */
  postId: string | null;
  targetBotSlug: ForumAgentSlug;
  mentionedByUserId: string | null;
  mentionedByBotSlug: string | null;
  depth: number;
  status: MentionStatus;
  triggerKind: MentionTriggerKind;
  /** The hidden thread and the run in which the specialist answers. */
  threadId: string | null;
  runId: string | null;
  replyPostId: string | null;
  /** Why it was skipped or failed, or a note of its history. */
  detail: string | null;
  claimedAt: string | null;
  createdAt: string;
  finishedAt: string | null;
};

export type NewForumMention = Pick<
  ForumMention,
  "projectId" | "topicId" | "postId" | "depth" | "triggerKind" | "detail"
> & {
  slug: ForumAgentSlug;
  byline: ForumAuthor;
  status: "pending" | "skipped";
};

/** Whether a limit holds the turn until the person writes in the topic again. */
export function isHeldForPerson({ detail, status }: ForumMention): boolean {
  return status === "skipped" && HELD_FOR_PERSON.some((reason) => reason === detail);
}

const COLUMNS = `
  turn.id, turn.project_id AS projectId, turn.topic_id AS topicId, turn.post_id AS postId,
  turn.target_bot_slug AS targetBotSlug, turn.mentioned_by_user_id AS mentionedByUserId,
  turn.mentioned_by_bot_slug AS mentionedByBotSlug, turn.depth, turn.status, turn.trigger_kind AS triggerKind,
  turn.thread_id AS threadId, turn.run_id AS runId, turn.reply_post_id AS replyPostId, turn.detail,
  turn.claimed_at AS claimedAt, turn.created_at AS createdAt, turn.finished_at AS finishedAt`;

/** The specialists' turns in the forum. Each topic and specialist works through its turns one at a time. */
export class LocalForumMentions {
  readonly #database: Database;
  readonly #sqlite: Connection;
  readonly #now: () => number;

  constructor(database: Database, now: () => number = Date.now) {
    this.#database = database;
    this.#sqlite = database.sqlite;
    this.#now = now;
  }

  /**
   * Queues whom a post summons, as far as the limits let it, and with a post of the person what had waited for one. The
   * caller holds the post's transaction.
   */
  recordForPost({ projectId, topicId, postId, body, author }: SummoningPost): Summons {
    if (forumAgentsDisabled()) return NO_SUMMONS;
    const answered = botSlugOf(author) === null ? null : this.forReplyPost(postId);
    const asker = answered && answerReturnsTo(answered);
    const depth = mentionDepthFrom({ author, parentDepth: answered?.depth ?? null });
    const pending: string[] = [];
    let notice: string | null = null;
    for (const { handle: slug, triggerKind } of mentionHandlesForPost(body, asker ? [asker] : [])) {
      if (!isForumAgentSlug(slug)) continue;
      const decision = decideBotMentionFrom({
        targetSlug: slug,
        author,
        depth,
        disabled: false,
        // Counted for each target, so that the earlier ones of this post count too.
        consecutiveBotPosts: () => this.consecutiveBotPosts(topicId),
        turnsToday: () => this.turnsToday(topicId),
        threadTurnsToday: () => this.#threadTurnsToday(topicId),
      });
      const summons = { projectId, topicId, postId, slug, byline: author, depth, triggerKind };
      const id = this.insert(
        decision.dispatch
          ? { ...summons, status: "pending", detail: null }
          : { ...summons, status: "skipped", detail: decision.reason },
      );
      if (id === null) continue;
      if (decision.dispatch) pending.push(id);
      else notice ??= decision.notice;
    }
    if (botSlugOf(author) === null) pending.push(...this.#pickUp(topicId, postId));
    return { pending, notice };
  }

  /**
   * Queues what a limit had held until the person writes. Each specialist takes up the latest that it was asked, unless
   * the person's post asks it itself.
   */
  #pickUp(topicId: string, postId: string): string[] {
    const reasons = HELD_FOR_PERSON.map((reason) => `'${reason}'`).join(", ");
    const held = this.#select(
      `WHERE turn.topic_id = ? AND turn.status = 'skipped' AND turn.detail IN (${reasons})
       ORDER BY turn.created_at DESC, turn.rowid DESC`,
      topicId,
    );
    const asked = new Set(this.#select("WHERE turn.post_id = ?", postId).map(({ targetBotSlug }) => targetBotSlug));
    const pickedUp: string[] = [];
    for (const { id, targetBotSlug } of held) {
      if (asked.has(targetBotSlug)) {
        this.#sqlite.prepare("UPDATE forum_mentions SET detail = 'asked_again' WHERE id = ?").run(id);
        continue;
      }
      asked.add(targetBotSlug);
      pickedUp.unshift(id);
      this.#sqlite
        .prepare(
          `UPDATE forum_mentions SET status = 'pending', depth = 0, detail = NULL, created_at = ?, finished_at = NULL
           WHERE id = ?`,
        )
        .run(this.#instant(), id);
    }
    return pickedUp;
  }

  /** Gives the new turn's id, or null when the post had summoned this specialist before. */
  insert(mention: NewForumMention): string | null {
    const { projectId, topicId, postId, slug, byline, depth, triggerKind, status, detail } = mention;
    const id = randomUUID();
    const now = this.#instant();
    const { changes } = this.#sqlite
      .prepare(
        `INSERT INTO forum_mentions (id, project_id, topic_id, post_id, target_bot_slug, mentioned_by_user_id,
           mentioned_by_bot_slug, depth, status, trigger_kind, detail, created_at, finished_at)
         VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)
         ON CONFLICT (post_id, target_bot_slug) WHERE post_id IS NOT NULL DO NOTHING`,
      )
      .run(
        id,
        projectId,
        topicId,
        postId,
        slug,
        ...authorColumns(byline),
        depth,
        status,
        triggerKind,
        detail,
        now,
        status === "pending" ? null : now,
      );
    return changes === 1 ? id : null;
  }

  get(id: string): ForumMention | null {
    return this.#first("WHERE turn.id = ?", id);
  }

  byRun(runId: string): ForumMention | null {
    return this.#first("WHERE turn.run_id = ?", runId);
  }

  /** The turn that a post answers. */
  forReplyPost(postId: string): ForumMention | null {
    return this.#first(
      "WHERE turn.topic_id = (SELECT topic_id FROM forum_posts WHERE id = ?1) AND turn.reply_post_id = ?1",
      postId,
    );
  }

  /** The topic's turns, oldest first. */
  forTopic(topicId: string): ForumMention[] {
    return this.#select("WHERE turn.topic_id = ? ORDER BY turn.created_at, turn.rowid", topicId);
  }

  /** The summonses of the last 24 hours, also those that were skipped. */
  turnsToday(topicId: string): number {
    const row = this.#sqlite
      .prepare("SELECT count(*) AS count FROM forum_mentions WHERE topic_id = ? AND created_at >= ?")
      .get(topicId, this.#instant(-DAY_MS));
    return row!["count"] as number;
  }

  #threadTurnsToday(topicId: string): number {
    const row = this.#sqlite
      .prepare(
        `SELECT count(*) AS count FROM forum_topics AS topic
         JOIN forum_topics AS beside ON beside.source_thread_id = topic.source_thread_id
         JOIN forum_mentions AS turn ON turn.topic_id = beside.id AND turn.created_at >= ?
         WHERE topic.id = ?`,
      )
      .get(this.#instant(-DAY_MS), topicId);
    return row!["count"] as number;
  }

  /** How many posts of bots end the topic since the person's last one. */
  consecutiveBotPosts(topicId: string): number {
    const newest = this.#sqlite
      .prepare(
        `SELECT author_bot_slug AS bot FROM forum_posts WHERE topic_id = ?
         ORDER BY created_at DESC, rowid DESC LIMIT ${MOST_COUNTED_POSTS}`,
      )
      .all(topicId);
    const persons = newest.findIndex(({ bot }) => bot === null);
    return persons === -1 ? newest.length : persons;
  }

  /** The pending turns that nothing stands before, oldest first. */
  startable(): ForumMention[] {
    return this.#select(
      `JOIN forum_topics AS topic ON topic.id = turn.topic_id AND topic.state <> 'closed'
       WHERE turn.status = 'pending' AND NOT EXISTS (
         SELECT 1 FROM forum_mentions AS other
         WHERE other.topic_id = turn.topic_id AND other.target_bot_slug = turn.target_bot_slug
           AND (other.status = 'running'
             OR other.status = 'pending' AND (other.created_at, other.rowid) < (turn.created_at, turn.rowid)))
       ORDER BY turn.created_at, turn.rowid LIMIT ${MOST_STARTABLE}`,
    );
  }

  /** Takes a turn to start it; null when it may not start now. Whoever claims it names its `claimedAt` from then on. */
  claim(id: string): ForumMention | null {
    return this.#database.transaction(() => {
      if (!this.startable().some((turn) => turn.id === id)) return null;
      this.#sqlite
        .prepare("UPDATE forum_mentions SET status = 'running', claimed_at = ? WHERE id = ?")
        .run(this.#instant(), id);
      return this.get(id);
    });
  }

  /**
   * Notes where a claimed turn runs. False when the claim no longer holds: then the caller must undo the start, whose
   * transaction this is part of.
   */
  bind(id: string, claimedAt: string, threadId: string, runId: string): boolean {
    const { changes } = this.#sqlite
      .prepare(`UPDATE forum_mentions SET thread_id = ?, run_id = ? WHERE ${IS_CLAIM}`)
      .run(threadId, runId, id, claimedAt);
    return changes === 1;
  }

  /** Puts a claimed turn back that was not started. */
  release(id: string, claimedAt: string): void {
    this.#sqlite
      .prepare(`UPDATE forum_mentions SET status = 'pending', claimed_at = NULL WHERE ${IS_CLAIM}`)
      .run(id, claimedAt);
  }

  /** Puts a turn back whose run the application's own end cut short. */
  repeat(id: string, detail: string): void {
    this.#sqlite
      .prepare(
        `UPDATE forum_mentions SET status = 'pending', claimed_at = NULL, thread_id = NULL, run_id = NULL, detail = ?
         WHERE id = ? AND status = 'running'`,
      )
      .run(detail, id);
  }

  answered(id: string, replyPostId: string, detail: string | null = null): void {
    this.#sqlite
      .prepare(
        `UPDATE forum_mentions SET status = 'answered', reply_post_id = ?, finished_at = ?, detail = ifnull(?, detail)
         WHERE id = ?`,
      )
      .run(replyPostId, this.#instant(), detail, id);
  }

  /** Ends a turn without an answer, unless it has ended. */
  settle(id: string, status: "skipped" | "failed", detail: string): void {
    this.#sqlite
      .prepare(
        `UPDATE forum_mentions SET status = ?, detail = ?, finished_at = ?
         WHERE id = ? AND status IN ('pending', 'running')`,
      )
      .run(status, detail, this.#instant(), id);
  }

  /** Puts the claimed turns back whose start takes too long, or all that did not start. Gives how many. */
  releaseExpiredClaims(detail: string, all = false): number {
    const { changes } = this.#sqlite
      .prepare(
        `UPDATE forum_mentions SET status = 'pending', claimed_at = NULL, detail = ?
         WHERE status = 'running' AND run_id IS NULL AND (claimed_at IS NULL OR claimed_at <= ?)`,
      )
      .run(detail, this.#instant(all ? 0 : -CLAIM_LEASE_MS));
    return Number(changes);
  }

  /** The turns that still count as running although their run is over. */
  runningWithEndedRuns(): (ForumMention & { runStatus: RunStatus })[] {
    return this.#sqlite
      .prepare(
        `SELECT ${COLUMNS}, run.status AS runStatus FROM forum_mentions AS turn
         JOIN (SELECT id, status FROM runs WHERE ${IS_ENDED}) AS run ON run.id = turn.run_id
         WHERE turn.status = 'running'`,
      )
      .all() as (ForumMention & { runStatus: RunStatus })[];
  }

  /** When the person last wrote in the topic, in milliseconds. */
  personPostedAt(topicId: string): number {
    const newest = this.#sqlite
      .prepare("SELECT max(created_at) AS at FROM forum_posts WHERE topic_id = ? AND author_user_id IS NOT NULL")
      .get(topicId) as { at: string | null };
    return Date.parse(newest.at ?? "") || 0;
  }

  /** Whether a post that begins with the heading was written since the instant, in milliseconds. */
  noticePostedSince(topicId: string, heading: string, since: number): boolean {
    const found = this.#sqlite
      .prepare(
        `SELECT 1 FROM forum_posts
         WHERE topic_id = ?1 AND created_at >= ?2 AND substr(body, 1, length(?3)) = ?3 LIMIT 1`,
      )
      .get(topicId, new Date(since).toISOString(), heading);
    return found !== undefined;
  }

  #first(which: string, value: string): ForumMention | null {
    return this.#select(`${which} LIMIT 1`, value)[0] ?? null;
  }

  #select(which: string, ...values: SQLInputValue[]): ForumMention[] {
    return this.#sqlite
      .prepare(`SELECT ${COLUMNS} FROM forum_mentions AS turn ${which}`)
      .all(...values) as ForumMention[];
  }

  #instant(offset = 0): string {
    return new Date(this.#now() + offset).toISOString();
  }
}

/** Holds for the turn as this claim left it, so that an old claim can't touch what a newer one took. */
const IS_CLAIM = "id = ? AND status = 'running' AND claimed_at = ? AND run_id IS NULL";
