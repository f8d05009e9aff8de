/*
 * Gives each wireframe source in a thread one lasting id, and reads back what was pinned to it.
 * getOrCreate finds a share by thread and content hash, so the same source leads to the same id
 * and its comments stay attached. annotations goes from that id to the share, from there to the
 * thread's pinned comments, and then fetches the replies to all of them with a single query.
 */
import { createHash, randomUUID } from "node:crypto";
import type { WireframeAnnotation } from "#ipc/wireframes.ts";
import type { WireframeLocation } from "#shared/comment-location.ts";
import type { Database } from "../database.ts";
import { COMMENT_COLUMNS, CommentRefused, type CommentRow, consultationOf, locationOf } from "./comment-record.ts";

/**
 * Counted as string length, in UTF-16 units, so a character outside the basic plane counts as two.
 */
const MAX_SOURCE = 100_000;
/**
 * Applies to the pinned comments, and again to their replies taken together; the oldest are kept.
 */
const MAX_ANNOTATIONS = 5_000;

export type WireframeShare = { id: string; threadId: string; title: string | null; source: string; createdAt: string };

/** Gives the wireframes of a thread ids that comments can be pinned to. */
export class WireframeShares {
  readonly #database: Database;

  constructor(database: Database) {
    this.#database = database;
  }

  /** The share of a source, which is made once in each thread. */
  getOrCreate({ threadId, source, title }: { threadId: string; source: string; title?: string | undefined }) {
    if (!source || source.length > MAX_SOURCE) {
      throw new CommentRefused("A wireframe must have 1 to 100,000 characters of source.");
    }
    const { sqlite } = this.#database;
    // The source is hashed as it stands, so even one more space makes another share.
    const hash = createHash("sha256").update(source).digest("hex");
    return this.#database.transaction(() => {
      if (!sqlite.prepare("SELECT 1 FROM threads WHERE id = ?").get(threadId)) throw new Error("Thread not found.");
      // For a source that is already shared the insert does nothing: the first id, title and time
      // stay, and a new title is ignored.
      sqlite
        .prepare(
          `INSERT INTO wireframe_shares (id, thread_id, title, source, content_hash, created_at)
           VALUES (?, ?, ?, ?, ?, ?) ON CONFLICT (thread_id, content_hash) DO NOTHING`,
        )
        .run(randomUUID(), threadId, title ?? null, source, hash, new Date().toISOString());
      // Looked up by hash and not by the id made above, because that id is unused when the share
      // existed.
      return this.#select("thread_id = ? AND content_hash = ?", threadId, hash)!;
    });
  }

  get(id: string): WireframeShare | undefined {
    return this.#select("id = ?", id);
  }

  /** What is pinned to a wireframe, oldest first, each comment with its replies. */
  annotations(id: string): WireframeAnnotation[] {
    const share = this.get(id);
    if (!share) throw new CommentRefused("Wireframe not found.");
    const pinned = this.#comments(
      "location_kind = 'wireframe' AND location_json ->> '$.wireframeId' = ?",
      share.threadId,
      id,
    ).flatMap((comment) => {
      const location = locationOf(comment);
      // Checked again after the query, because a location that fails its schema reads as null and
      // cannot be shown.
      return location?.kind === "wireframe" && location.wireframeId === id ? [{ comment, location }] : [];
    });
    const ids = JSON.stringify(pinned.map(({ comment }) => comment.id));
    // Replies are stored under the root of their chain, so grouping by parent gathers a whole
    // chain without going deeper.
    const replies = Map.groupBy(
      this.#comments("parent_comment_id IN (SELECT value FROM json_each(?))", share.threadId, ids),
      ({ parentId }) => parentId,
    );
    return pinned.map(({ comment, location }) => toAnnotation(comment, location, replies.get(comment.id) ?? []));
  }

  #select(condition: string, ...values: string[]): WireframeShare | undefined {
    return this.#database.sqlite
      .prepare(
        `SELECT id, thread_id AS threadId, title, source, created_at AS createdAt FROM wireframe_shares WHERE ${condition}`,
      )
      .get(...values) as WireframeShare | undefined;
  }

  #comments(condition: string, threadId: string, value: string): CommentRow[] {
    return this.#database.sqlite
      .prepare(
        `SELECT ${COMMENT_COLUMNS} FROM thread_comments WHERE thread_id = ? AND ${condition}
         ORDER BY created_at, rowid LIMIT ${MAX_ANNOTATIONS}`,
      )
      .all(threadId, value) as CommentRow[];
  }
}

/**
 * The avatar and the mentioned users are empty whatever the row holds; only the other four fields
 * come from it.
 */
const noteOf = ({ id, body, authorName, createdAt }: CommentRow) => ({
  id,
  body,
  authorName,
  authorAvatarUrl: null,
  occurredAt: createdAt,
  mentionedUser: null,
  mentionedUsers: [] as [],
});

function toAnnotation(comment: CommentRow, location: WireframeLocation, replies: CommentRow[]): WireframeAnnotation {
  return {
    ...noteOf(comment),
    location,
    replies: replies.map((reply) => {
      // Null for a person's reply, and for a record that no longer fits its schema; the reply
      // itself is shown either way.
      const consultation = consultationOf(reply);
      return {
        ...noteOf(reply),
        consultation: consultation && {
          status: consultation.status,
          kind: consultation.engineId.startsWith("bot:") ? "bot" : "model",
          label: consultation.label,
        },
      };
    }),
  };
}
