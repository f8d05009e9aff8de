/*
 * Keeps the forum of each project in SQLite: it checks and cleans the input, writes inside a
 * transaction and turns rows into the records that leave the store. A new post is inserted first,
 * then `onPost` decides within the same transaction whom it summons, and `onStored` hears of it
 * only after the commit. Posts from a bot's run are also matched with the turn that caused them,
 * so a repeated answer finds the stored one. A post row holds the current text in full, and older
 * texts exist only as patches that lead back from it.
 */
import { randomUUID } from "node:crypto";
import type { SQLInputValue } from "node:sqlite";
import { z } from "zod";
import type { LocalForumPost, LocalForumPostVersion, LocalForumTopic, LocalForumTopicSummary } from "#ipc/forum.ts";
import { MOST_POST_VERSIONS, MOST_TOPIC_POSTS } from "#ipc/forum.ts";
import type { ForumAuthor } from "#lib/forum/author.ts";
import { authorSchema, botSlugOf } from "#lib/forum/author.ts";
import type { SummoningPost, Summons } from "#lib/forum-agents/summons.ts";
import { NO_SUMMONS } from "#lib/forum-agents/summons.ts";
import {
  FORUM_EDIT_BODY_MESSAGE,
  forumContainsPattern,
  forumCreateTopicInputSchema,
  forumEditedBody,
  type forumListInputSchema,
  forumReplyInputSchema,
} from "#shared/forum/inputs.ts";
import type { ForumPostKind, ForumTopicState } from "#shared/forum/vocab.ts";
import { forumPostKindSchema, forumReactionEmojiSchema, forumTopicStateSchema } from "#shared/forum/vocab.ts";
import { uuidSchema } from "#shared/ids.ts";
import type { Connection } from "../connection.ts";
import type { Database } from "../database.ts";
import { onOneLine } from "../threads/titles.ts";
import { authorColumns, authorRecord } from "./author-columns.ts";
import type { LocalForumMentions } from "./mentions.ts";
import { rebuildPostVersions, reverseRevisionPatch } from "./post-revisions.ts";
import { ForumNotFound, ForumRefused, NO_POST, NO_PROJECT, NO_TOPIC } from "./refusals.ts";

/**
 * The ceiling for a caller's `limit`: 500 becomes 200, and 0 becomes 1.
 */
const MOST_TOPICS = 200;
const USUAL_TOPICS = 100;
/** Each summons whom it names, and what repeats itself must come to an end. */
const MOST_POSTS_OF_TURN = 3;
const DAY_MS = 24 * 60 * 60_000;

/**
 * Absent and null both mean that there is no source, and both are stored as NULL.
 */
const source = uuidSchema.nullish();
/**
 * Strict, so a key that the schema doesn't know is refused instead of silently dropped.
 */
const createTopicInput = z.strictObject({
  ...forumCreateTopicInputSchema.shape,
  author: authorSchema,
  sourceThreadId: source,
  sourceRunId: source,
});
export type CreateTopicInput = z.input<typeof createTopicInput>;
const replyInput = z.strictObject({
  ...forumReplyInputSchema.shape,
  author: authorSchema,
  sourceRunId: source,
  kind: forumPostKindSchema.default("reply"),
});
/**
 * The type before parsing, in which `kind` may be left out; parsing then makes it "reply".
 */
export type ReplyInput = z.input<typeof replyInput>;

/** A post that was just stored. */
export type StoredPost = {
  topicId: string;
  postId: string;
  author: ForumAuthor;
  kind: ForumPostKind;
  /**
   * True for the post that `createTopic` writes, false for those from `reply`.
   */
  opensTopic: boolean;
};

/**
 * `now` comes from the caller, so that a post and its topic's `last_post_at` carry the same
 * instant.
 */
type NewPost = Omit<SummoningPost, "projectId"> & { sourceRunId: string | null; kind: ForumPostKind; now: string };
type Authored = { userId: string | null; botSlug: string | null };

/** Each project's forum: topics, their posts with what stood in them before, and reactions. */
export class LocalForum {
  readonly #database: Database;
  readonly #sqlite: Connection;
  readonly #mentions: LocalForumMentions;
  /**
   * Milliseconds since the epoch. A caller can put its own clock here, which then decides the
   * stored times and the 24-hour window.
   */
  readonly #now: () => number;

  /** Says whom a post summons. It runs in the post's transaction, and must open none. */
  onPost: (post: SummoningPost) => Summons = () => NO_SUMMONS;
  /** Hears of each new post once it is stored. It must not throw: the post stays. */
  onStored: (post: StoredPost) => void = () => {};

  constructor(database: Database, mentions: LocalForumMentions, now: () => number = Date.now) {
    this.#database = database;
    this.#sqlite = database.sqlite;
    this.#mentions = mentions;
    this.#now = now;
  }

  /** The project's topics, the pinned ones first, then those with the newest posts. */
  list(input: z.infer<typeof forumListInputSchema>): LocalForumTopicSummary[] {
    // Null stands for no filter: in the query, `ifnull(:state, topic.state)` then compares the
    // column with itself.
    const { projectId, state = null, topicType = null, limit = USUAL_TOPICS } = input;
    this.#assertProject(projectId);
    // Cleaned in the same way as the stored texts, or a NUL in the search would keep it from
    // matching them.
    const search = storedText(input.search ?? "").trim();
    // `newest` is joined by the rowid of one single post, so a topic gives one row however many
    // posts it has. Posts of the same millisecond are told apart by rowid, the later insertion
    // winning. The opening post is no reply, hence the count minus one.
    return this.#sqlite
      .prepare(
        `SELECT ${TOPIC_COLUMNS},
           (SELECT count(*) FROM forum_posts WHERE topic_id = topic.id) - 1 AS replyCount,
           newest.author_user_id AS newestUserId, newest.author_bot_slug AS newestBotSlug
         FROM forum_topics AS topic
         LEFT JOIN forum_posts AS newest ON newest.rowid =
           (SELECT rowid FROM forum_posts WHERE topic_id = topic.id ORDER BY created_at DESC, rowid DESC LIMIT 1)
         WHERE topic.project_id = :projectId AND topic.state = ifnull(:state, topic.state)
           AND topic.topic_type = ifnull(:topicType, topic.topic_type)
           AND (:pattern IS NULL OR topic.title LIKE :pattern ESCAPE '\\' OR EXISTS
             (SELECT 1 FROM forum_posts WHERE topic_id = topic.id AND body LIKE :pattern ESCAPE '\\'))
         ORDER BY topic.pinned DESC, topic.last_post_at DESC, topic.rowid DESC LIMIT :limit`,
      )
      .all({
        projectId,
        state,
        topicType,
        pattern: search ? forumContainsPattern(search) : null,
        limit: Math.min(Math.max(limit, 1), MOST_TOPICS),
      })
      .map((row) => {
        const { replyCount, newestUserId, newestBotSlug, ...topic } = row as TopicRow & {
          replyCount: number;
          newestUserId: string | null;
          newestBotSlug: string | null;
        };
        // With the opening post alone the count is 1 - 1 = 0, and `newest` is that opening post,
        // so its author must not pass for someone who replied.
        return {
          ...topicRecord(topic),
          replyCount: Math.max(replyCount, 0),
          lastReplyAuthor: replyCount > 0 ? authorRecord(newestUserId, newestBotSlug) : null,
        };
      });
  }

  /** A topic with its newest posts, oldest first. `viewerId` is the user whose own reactions are marked. */
  get(topicId: string, viewerId: string | null): LocalForumTopic {
    const row = this.#sqlite
      .prepare(
        `SELECT ${TOPIC_COLUMNS}, topic.source_thread_id AS sourceThreadId, projects.name AS projectName
         FROM forum_topics AS topic JOIN projects ON projects.id = topic.project_id WHERE topic.id = ?`,
      )
      .get(topicId);
    if (!row) throw new ForumNotFound(NO_TOPIC);
    // The two columns that only this query selects are taken out first; the rest has the shape
    // that `topicRecord` expects.
    const { sourceThreadId, projectName, ...topic } = row as TopicRow &
      Pick<LocalForumTopic, "sourceThreadId" | "projectName">;
    return { ...topicRecord(topic), sourceThreadId, projectName, posts: this.#posts(topicId, viewerId) };
  }

  /** Opens a topic with its first post. `inserted` writes what else belongs to it, in the same transaction. */
  createTopic(
    raw: CreateTopicInput,
    inserted?: (topicId: string, postId: string) => void,
  ): { topicId: string; postId: string; summons: Summons } {
    // The texts are cleaned before they are parsed, so the schema judges exactly what will be
    // stored. A body of nothing but NUL characters reaches it as an empty one.
    const { projectId, title, topicType, author, sourceThreadId, sourceRunId, body } = createTopicInput.parse({
      ...raw,
      title: onOneLine(storedText(raw.title)),
      body: storedText(raw.body),
    });
    const topicId = randomUUID();
    const postId = randomUUID();
    const now = this.#instant();
    // All or nothing: when the project is gone, or when `inserted` or `onPost` throws, neither
    // topic nor post remains. `inserted` runs before the hook, which therefore sees the rows that
    // it wrote.
    const summons = this.#database.transaction(() => {
      this.#assertProject(projectId);
      this.#sqlite
        .prepare(
          `INSERT INTO forum_topics (id, project_id, title, topic_type, author_user_id, author_bot_slug,
             source_thread_id, source_run_id, last_post_at, created_at, updated_at)
           VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
        )
        .run(
          topicId,
          projectId,
          title,
          topicType,
          ...authorColumns(author),
          sourceThreadId ?? null,
          sourceRunId ?? null,
          now,
          now,
          now,
        );
      this.#insertPost({ topicId, postId, body, author, sourceRunId: sourceRunId ?? null, kind: "reply", now });
      inserted?.(topicId, postId);
      return this.onPost({ projectId, topicId, postId, body, author });
    });
    // After the transaction has returned, so nobody hears of a topic that was rolled back.
    this.onStored({ topicId, postId, author, kind: "reply", opensTopic: true });
    return { topicId, postId, summons };
  }

  /**
   * Adds a post to a topic. What a bot posts from its turn's run is the answer of that turn, which a second try finds. One
   * that began with a remark can still post what it came to.
   */
  reply(raw: ReplyInput, inserted?: (postId: string) => void): { postId: string; summons: Summons } {
    const { topicId, author, body, kind, ...input } = replyInput.parse({ ...raw, body: storedText(raw.body) });
    const sourceRunId = input.sourceRunId ?? null;
    // Also tells a new post from a found one: the transaction returns this id only when it has
    // inserted the post.
    const postId = randomUUID();
    const now = this.#instant();
    const reply = this.#database.transaction(() => {
      // Read inside the transaction, so the state that decides on summonses is the one in force
      // when the post is written.
      const topic = this.#sqlite
        .prepare("SELECT project_id AS projectId, state FROM forum_topics WHERE id = ?")
        .get(topicId) as { projectId: string; state: string } | undefined;
      if (!topic) throw new ForumNotFound(NO_TOPIC);
      const turn = this.#turnOf(sourceRunId, topicId, author);
      // Only a bot that posts from a run is checked for repeats. A person can post the same words
      // twice and gets two posts.
      const posted = sourceRunId && botSlugOf(author) ? this.#postsOfRun(topicId, sourceRunId) : [];
      // This must precede the two refusals below. A run that sends its third post again gets that
      // post's id, although it has used up its three, and a turn that has ended since still finds
      // its answer.
      const same = posted.find((post) => post.body === body);
      if (same) return { postId: same.id, summons: NO_SUMMONS };
      if (posted.length >= MOST_POSTS_OF_TURN) throw new ForumRefused("This turn has already posted its reply.");
      // "answered" must pass, because the first post of a turn already sets it. A turn that has
      // failed is refused here, before anything is written.
      if (turn && turn.status !== "running" && turn.status !== "answered")
        throw new ForumRefused("This specialist turn is no longer running.");
      this.#insertPost({ topicId, postId, body, author, sourceRunId, kind, now });
      // Before the hook, which looks for the turn that the post answers.
      if (turn) this.#mentions.answered(turn.id, postId);
      // `?1` is bound once and used twice, so both columns get the instant of the post itself.
      // Quiet posts move the topic up in the list as well.
      this.#sqlite
        .prepare("UPDATE forum_topics SET last_post_at = ?1, updated_at = ?1 WHERE id = ?2")
        .run(now, topicId);
      inserted?.(postId);
      // A quiet post is stored and can answer its turn like any other; it only skips the hook.
      const isQuiet = kind === "interim_ack" || topic.state === "closed";
      const post = { projectId: topic.projectId, topicId, postId, body, author };
      return { postId, summons: isQuiet ? NO_SUMMONS : this.onPost(post) };
    });
    // A repeated answer carries the older id, so it isn't announced a second time.
    if (reply.postId === postId) this.onStored({ topicId, postId, author, kind, opensTopic: false });
    return reply;
  }

  /** Changes a post's text, which only its author can. What stood there before is kept. */
  editPost({ postId, body, userId }: { postId: string; body: string; userId: string }): void {
    // Null means that the text can't be a post body. Cleaning comes first, so " \0 " is refused as
    // blank.
    const edited = forumEditedBody(storedText(body));
    if (edited === null) throw new ForumRefused(FORUM_EDIT_BODY_MESSAGE);
    // The old text is read in the same transaction that replaces it. The patch must be made
    // against exactly that text, or the history could not be rebuilt.
    this.#database.transaction(() => {
      const post = this.#post(postId);
      // A bot's post has null here, which equals no user's id, so nobody can edit it.
      if (post.userId !== userId) throw new ForumRefused("Only the author can edit a post.");
      // An edit that changes nothing leaves no revision and no edit time.
      if (post.body === edited) return;
      const now = this.#instant();
      // The patch runs backwards, from the new text to the old one. Whatever changes a body
      // without adding such a row breaks the chain for all older versions of the post.
      this.#sqlite
        .prepare(
          "INSERT INTO forum_post_revisions (id, post_id, patch, edited_by_user_id, created_at) VALUES (?, ?, ?, ?, ?)",
        )
        .run(randomUUID(), postId, reverseRevisionPatch(edited, post.body), userId, now);
      this.#sqlite.prepare("UPDATE forum_posts SET body = ?, edited_at = ? WHERE id = ?").run(edited, now, postId);
    });
  }

  /** What stood in a post before, newest first. */
  postHistory(postId: string): LocalForumPostVersion[] {
    // The current text is where the patches start: the newest leads to the version just before it,
    // the next one from there to the version before that. Hence the descending order, and a limit
    // that cuts off only the oldest versions.
    const { body } = this.#post(postId);
    const revisions = this.#sqlite
      .prepare(
        `SELECT patch, created_at AS createdAt FROM forum_post_revisions WHERE post_id = ?
         ORDER BY created_at DESC, rowid DESC LIMIT ${MOST_POST_VERSIONS}`,
      )
      .all(postId) as { patch: string; createdAt: string }[];
    return rebuildPostVersions(body, revisions);
  }

  /** Turns a user's reaction on or off, and tells which. */
  toggleReaction(input: { postId: string; emoji: string; userId: string }): { reacted: boolean } {
    const { postId, userId } = input;
    const emoji = forumReactionEmojiSchema.parse(input.emoji);
    return this.#database.transaction(() => {
      // Only for its refusal: an unknown post ends here, before a reaction is touched.
      this.#post(postId);
      // Deleting first makes a look-up needless: one deleted row means that the reaction was there
      // and is now off, none means that it has to be added.
      const { changes } = this.#sqlite
        .prepare("DELETE FROM forum_reactions WHERE post_id = ? AND emoji = ? AND author_user_id = ?")
        .run(postId, emoji, userId);
      if (changes === 1) return { reacted: false };
      this.#sqlite
        .prepare("INSERT INTO forum_reactions (post_id, emoji, author_user_id, created_at) VALUES (?, ?, ?, ?)")
        .run(postId, emoji, userId, this.#instant());
      return { reacted: true };
    });
  }

  /** A closed topic summons nobody, and its waiting turns wait on. */
  setState({ topicId, state }: { topicId: string; state: ForumTopicState }): void {
    this.#setTopic(topicId, "state", forumTopicStateSchema.parse(state));
  }

  setPinned({ topicId, pinned }: { topicId: string; pinned: boolean }): void {
    // `node:sqlite` binds no booleans, so the flag goes in as 0 or 1, and `topicRecord` turns it
    // back.
    this.#setTopic(topicId, "pinned", Number(pinned));
  }

  /** How many topics were opened from a thread within 24 hours. */
  topicsToday(threadId: string): number {
    // Times are stored as ISO strings in UTC with a fixed width, so comparing them as text
    // compares them in time. A topic exactly 24 hours old still counts.
    const row = this.#sqlite
      .prepare("SELECT count(*) AS count FROM forum_topics WHERE source_thread_id = ? AND created_at >= ?")
      .get(threadId, new Date(this.#now() - DAY_MS).toISOString());
    // A bare `count(*)` gives one row even when nothing matches, so the row is there.
    return row!["count"] as number;
  }

  /** The project of a topic, or null when there is no such topic. */
  topicProject(topicId: string): string | null {
    const topic = this.#sqlite.prepare("SELECT project_id AS projectId FROM forum_topics WHERE id = ?").get(topicId);
    return (topic?.["projectId"] as string | undefined) ?? null;
  }

  /**
   * A removed project is refused just like one that never was.
   */
  #assertProject(projectId: string): void {
    const project = this.#sqlite.prepare("SELECT 1 FROM projects WHERE id = ? AND removed_at IS NULL").get(projectId);
    if (!project) throw new ForumNotFound(NO_PROJECT);
  }

  #posts(topicId: string, viewerId: string | null): LocalForumPost[] {
    const reactions = this.#reactions(topicId, viewerId);
    // The descending order lets the limit keep the newest posts, and `reverse` then puts them in
    // reading order. In a topic with more posts than the limit, the opening post is the first to
    // drop out. The left join keeps posts that have no run.
    const rows = this.#sqlite
      .prepare(
        `SELECT post.id, post.body, post.author_user_id AS userId, post.author_bot_slug AS botSlug,
           post.source_run_id AS sourceRunId, runs.thread_id AS sourceThreadId, post.kind,
           post.edited_at AS editedAt, post.created_at AS createdAt
         FROM forum_posts AS post LEFT JOIN runs ON runs.id = post.source_run_id
         WHERE post.topic_id = ? ORDER BY post.created_at DESC, post.rowid DESC LIMIT ${MOST_TOPIC_POSTS}`,
      )
      .all(topicId) as (Omit<LocalForumPost, "author" | "reactions"> & Authored)[];
    return rows.reverse().map(({ userId, botSlug, ...post }) => ({
      ...post,
      author: authorRecord(userId, botSlug),
      reactions: reactions.get(post.id) ?? [],
    }));
  }

  /** The reactions to each of the topic's posts, the most frequent first. */
  #reactions(topicId: string, viewerId: string | null): Map<string, LocalForumPost["reactions"]> {
    // In SQLite a comparison is 0 or 1, so its `max` over a group is 1 as soon as one of the
    // reactions is the viewer's.
    const rows = this.#sqlite
      .prepare(
        `SELECT post_id AS postId, emoji, count(*) AS count, max(author_user_id = ifnull(?, '')) AS mine
         FROM forum_reactions WHERE post_id IN (SELECT id FROM forum_posts WHERE topic_id = ?)
         GROUP BY post_id, emoji`,
      )
      .all(viewerId, topicId) as { postId: string; emoji: string; count: number; mine: number }[];
    // Equal counts are ordered by emoji, so that the order doesn't change between reads. Grouping
    // keeps it within each post.
    rows.sort((a, b) => b.count - a.count || a.emoji.localeCompare(b.emoji));
    const byPost = Map.groupBy(rows, ({ postId }) => postId);
    // A post without reactions has no entry here; `#posts` gives it an empty list.
    return new Map(
      Array.from(byPost, ([postId, found]) => [
        postId,
        found.map(({ emoji, count, mine }) => ({ emoji, count, reactedByMe: mine === 1 })),
      ]),
    );
  }

  /**
   * Throws when there is no such post, so its callers need not check for null.
   */
  #post(postId: string): Authored & { body: string } {
    const post = this.#sqlite
      .prepare("SELECT body, author_user_id AS userId, author_bot_slug AS botSlug FROM forum_posts WHERE id = ?")
      .get(postId);
    if (!post) throw new ForumNotFound(NO_POST);
    return post as Authored & { body: string };
  }

  /**
   * Opens no transaction, cleans no text and calls no hook: the caller must already be in a
   * transaction and pass a body that went through `storedText`.
   */
  #insertPost({ topicId, postId, body, author, sourceRunId, kind, now }: NewPost): void {
    this.#sqlite
      .prepare(
        `INSERT INTO forum_posts (id, topic_id, body, author_user_id, author_bot_slug, source_run_id, kind, created_at)
         VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
      )
      .run(postId, topicId, body, ...authorColumns(author), sourceRunId, kind, now);
  }

  #postsOfRun(topicId: string, runId: string) {
    return this.#sqlite
      .prepare("SELECT id, body FROM forum_posts WHERE topic_id = ? AND source_run_id = ?")
      .all(topicId, runId) as { id: string; body: string }[];
  }

  /** The turn in which the bot writes to this topic, if it writes from one. */
  #turnOf(runId: string | null, topicId: string, author: ForumAuthor) {
    const botSlug = botSlugOf(author);
    const turn = runId && botSlug ? this.#mentions.byRun(runId) : null;
    // Both must fit. A run that posts to a topic other than its turn's, or as another bot, leaves
    // that turn unanswered, and its post counts as one without a turn.
    return turn?.topicId === topicId && turn.targetBotSlug === botSlug ? turn : null;
  }

  /**
   * A column name can't be bound as a parameter, so it is put into the SQL. The type keeps it to
   * two fixed words, and no input may ever reach it.
   */
  #setTopic(topicId: string, column: "state" | "pinned", value: SQLInputValue): void {
    const { changes } = this.#sqlite
      .prepare(`UPDATE forum_topics SET ${column} = ?, updated_at = ? WHERE id = ?`)
      .run(value, this.#instant(), topicId);
    // SQLite also counts a row whose value stays the same, so zero means that the topic doesn't
    // exist, not that it was already pinned.
    if (changes === 0) throw new ForumNotFound(NO_TOPIC);
  }

  #instant(): string {
    return new Date(this.#now()).toISOString();
  }
}

/**
 * A topic's row as `TOPIC_COLUMNS` selects it: the author still in two columns, the pin still a
 * number.
 */
type TopicRow = Omit<LocalForumTopicSummary, "author" | "pinned" | "replyCount" | "lastReplyAuthor"> &
  Authored & { pinned: number };

/**
 * The query must name its table `topic`, and the aliases must match the fields of `TopicRow`,
 * since the rows are cast to it unchecked.
 */
const TOPIC_COLUMNS = `
  topic.id, topic.project_id AS projectId, topic.title, topic.topic_type AS topicType, topic.state, topic.pinned,
  topic.author_user_id AS userId, topic.author_bot_slug AS botSlug, topic.last_post_at AS lastPostAt,
  topic.created_at AS createdAt`;

function topicRecord({ userId, botSlug, pinned, ...topic }: TopicRow) {
  return { ...topic, pinned: pinned === 1, author: authorRecord(userId, botSlug) };
}

/**
 * The text as the database gives it back: its functions stop at a NUL character, and half a character becomes another
 * one, to which the stored patches of a post would not apply.
 */
export function storedText(text: string): string {
  return text.replaceAll("\0", "").toWellFormed();
}
