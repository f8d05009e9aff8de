/*
 * Stores what a person writes on a thread, and reads the thread's comments back together with the
 * replies of models. After the input is parsed, create does the rest in one atomic step: it checks
 * the thread and the location, traces the parent to its root, and only then looks for the
 * submission id. That id is also the key of the row, which is how a retry finds the comment of the
 * first try. A new comment moves its thread up through touchThread, as the replies of models do.
 */
import { z } from "zod";
import { commentMentionSchema, type LocalThreadComment } from "#ipc/comments.ts";
import { type CommentLocation, CommentLocationSchema } from "#shared/comment-location.ts";
import { commentBodySchema } from "#shared/comments/comment-input.ts";
import { uuidSchema } from "#shared/ids.ts";
import type { Database } from "../database.ts";
import { IdempotencyConflict } from "../idempotency-conflict.ts";
import { CONTEXTUAL_ASK_BOT_SLUG } from "../runs/run-kinds.ts";
import { COMMENT_COLUMNS, CommentRefused, type CommentRow, toComment } from "./comment-record.ts";

/**
 * Matters for list alone, where the oldest comments are the ones kept; the other queries look for
 * one id.
 */
const MAX_COMMENTS = 5_000;

/**
 * Unknown members are refused, and the author's name is trimmed before its length is checked, so a
 * name of spaces fails.
 */
export const createCommentInput = z.strictObject({
  threadId: uuidSchema,
  /** Made once for each comment and kept across retries. */
  submissionId: uuidSchema,
  body: commentBodySchema,
  authorName: z.string().trim().min(1).max(200),
  parentCommentId: uuidSchema.optional(),
  location: CommentLocationSchema.optional(),
  mentions: z.array(commentMentionSchema).max(1).optional(),
});
export type CreateCommentInput = z.infer<typeof createCommentInput>;

/** The person's comments on threads, with what models answered to them. */
export class ThreadComments {
  readonly #database: Database;

  constructor(database: Database) {
    this.#database = database;
  }

  /** The thread's comments and replies, oldest first. */
  list(threadId: string): LocalThreadComment[] {
    // An unknown thread throws here instead of looking like one without comments.
    this.#assertThread(threadId);
    // The rowid settles the order of comments that were stored in the same millisecond.
    return this.#select("thread_id = ? ORDER BY created_at, rowid", threadId).map(toComment);
  }

  find(threadId: string, id: string): LocalThreadComment | null {
    const [row] = this.#select("thread_id = ? AND id = ?", threadId, id);
    return row ? toComment(row) : null;
  }

  /** Stores a comment of the person, or finds it when the same one is sent again. In the caller's transaction, if any. */
  create(input: CreateCommentInput): { comment: LocalThreadComment; created: boolean } {
    const comment = createCommentInput.parse(input);
    const { threadId, submissionId: id, body, authorName, location, mentions = [] } = comment;
    return this.#database.atomically(() => {
      this.#assertThread(threadId);
      if (location) this.#assertBelongs(threadId, location);
      // Resolved before the comparison below, because the root is what is stored. If B answers A,
      // a reply to B is stored under A, and its retry must arrive at A again to match.
      const parentId = comment.parentCommentId ? this.#rootOf(threadId, comment.parentCommentId) : null;
      const locationJson = location ? JSON.stringify(location) : null;
      const mentionsJson = JSON.stringify(mentions);
      const [stored] = this.#select("id = ?", id);
      if (stored) {
        // The author's name is not compared, so a retry under a changed name still finds the
        // comment. Location and mentions are compared as JSON text, just as they were stored.
        const isSame =
          stored.threadId === threadId &&
          stored.authorKind === "person" &&
          stored.body === body &&
          stored.parentId === parentId &&
          stored.location === locationJson &&
          stored.mentions === mentionsJson;
        if (isSame) return { comment: toComment(stored), created: false };
        // The same id with other content must not pass for a retry, or the caller would take the
        // new text for stored.
        throw new IdempotencyConflict("That submission ID is already attached to a different comment.");
      }
      const now = new Date().toISOString();
      this.#database.sqlite
        .prepare(
          `INSERT INTO thread_comments (id, thread_id, parent_comment_id, author_kind, author_name, body, location_kind,
             location_json, mentions_json, created_at, updated_at)
           VALUES (?, ?, ?, 'person', ?, ?, ?, ?, ?, ?, ?)`,
        )
        .run(id, threadId, parentId, authorName, body, location?.kind ?? null, locationJson, mentionsJson, now, now);
      touchThread(this.#database, threadId, now);
      return { comment: this.find(threadId, id)!, created: true };
    });
  }

  /**
   * The condition may end in an ORDER BY, as LIMIT follows it. It becomes part of the SQL, so
   * values go through the placeholders.
   */
  #select(condition: string, ...values: string[]): CommentRow[] {
    return this.#database.sqlite
      .prepare(`SELECT ${COMMENT_COLUMNS} FROM thread_comments WHERE ${condition} LIMIT ${MAX_COMMENTS}`)
      .all(...values) as CommentRow[];
  }

  #assertThread(threadId: string): void {
    if (!this.#has("SELECT 1 FROM threads WHERE id = ?", threadId)) throw new Error("Thread not found.");
  }

  /** A chain is one level deep: who answers a reply answers its root. */
  #rootOf(threadId: string, commentId: string): string {
    const [parent] = this.#select("thread_id = ? AND id = ?", threadId, commentId);
    if (!parent) throw new CommentRefused("The comment you replied to is no longer available.");
    // A parent that is a reply itself already names the root, so one step is enough.
    return parent.parentId ?? parent.id;
  }

  #assertBelongs(threadId: string, location: CommentLocation): void {
    // Each query takes the thread's id as its first placeholder, which ties the target to this
    // thread and not just to any row with that id.
    const assert = (refusal: string, query: string, ...values: string[]) => {
      if (!this.#has(query, threadId, ...values)) throw new CommentRefused(refusal);
    };
    const isRun = "SELECT 1 FROM runs WHERE thread_id = ? AND id = ?";
    switch (location.kind) {
      case "message":
        return assert("The selected message does not belong to this thread.", isRun, location.runId);
      case "wireframe": {
        const isShare = "SELECT 1 FROM wireframe_shares WHERE thread_id = ? AND id = ?";
        return assert("That wireframe does not belong to this thread.", isShare, location.wireframeId);
      }
      case "contextual": {
        // Only the run that began the chat can be named, not one that follows up on another.
        const isFirst = `${isRun} AND bot_slug = ? AND contextual_followup_of_run_id IS NULL`;
        const refusal = "That By the way chat does not belong to this thread.";
        return assert(refusal, isFirst, location.runId, CONTEXTUAL_ASK_BOT_SLUG);
      }
      case "preview": {
        // A plain error and not a refusal, as the caller has to run withStoredScreenshot first;
        // the person can do nothing about it.
        if (location.screenshot) throw new Error("A comment screenshot is stored before its comment.");
        const isPicture = "SELECT 1 FROM artifacts WHERE thread_id = ? AND id = ? AND kind = 'screenshot'";
        // A preview without a picture needs no check.
        if (location.screenshotId)
          assert("Screenshot does not belong to this thread.", isPicture, location.screenshotId);
      }
    }
  }

  #has(query: string, ...values: string[]): boolean {
    return this.#database.sqlite.prepare(query).get(...values) !== undefined;
  }
}

/** Lists show the threads that changed last first. */
export function touchThread({ sqlite }: Database, threadId: string, now: string): void {
  sqlite.prepare("UPDATE threads SET updated_at = ? WHERE id = ?").run(now, threadId);
}
