import type { LocalThreadComment } from "#ipc/comments.ts";
import type { CommentLocation } from "#shared/comment-location.ts";
import { COMMENT_BODY_MAX } from "#shared/comments/comment-input.ts";
import {
  type ConsultationStatus,
  type ModelConsultation,
  modelConsultationMetadata,
} from "#shared/comments/model-consultation.ts";
import { cutText } from "#shared/cut-text.ts";
import type { Database } from "../database.ts";
import { COMMENT_COLUMNS, type CommentRow, consultationOf, locationOf, toComment } from "./comment-record.ts";
import { touchThread } from "./thread-comments.ts";

const MAX_PRIOR_REPLIES = 50;
const MAX_AUTHOR_NAME = 200;
const CANCELLED = "This model consultation was cancelled.";
const FAILED = "This model could not answer the comment. Mention it again to retry.";

/** Who answers which comment, under whose id the reply stands. */
export type Consultation = Omit<ModelConsultation, "version" | "status" | "costUsd" | "costLabel"> & {
  threadId: string;
  /** The root of the comment's chain. */
  parentCommentId: string;
};

export type ConsultationEnd = {
  outcome: "done" | "error" | "cancelled";
  finalMessage?: string | null | undefined;
  errorMessage?: string | null | undefined;
};

/** What a consultant reads of the comments around the one that it answers. */
export type CommentChain = {
  root: string | null;
  rootLocation: CommentLocation | null;
  /** What the person and models answered in the chain, the latest first. */
  priorReplies: string[];
};

/** The replies in which models answer comments. Each asking comment has one at most, and each ends once. */
export class ConsultationReplies {
  readonly #database: Database;

  constructor(database: Database) {
    this.#database = database;
  }

  /** The chain as the model of this name reads it. */
  chain(threadId: string, rootCommentId: string, askingCommentId: string, label: string): CommentChain {
    const [root] = this.#select("thread_id = ? AND id = ?", threadId, rootCommentId);
    const replies = this.#select(
      `thread_id = ? AND parent_comment_id = ? AND id <> ?
         AND (author_kind = 'person' OR consultation_json ->> '$.status' = 'answered')
       ORDER BY created_at DESC, rowid DESC LIMIT ${MAX_PRIOR_REPLIES}`,
      threadId,
      rootCommentId,
      askingCommentId,
    );
    return {
      root: root && root.id !== askingCommentId ? root.body : null,
      rootLocation: root ? locationOf(root) : null,
      priorReplies: replies.map(({ authorKind, authorName, body }) => {
        if (authorKind === "person") return body;
        return `${authorName === cutText(label, MAX_AUTHOR_NAME) ? "You" : authorName} answered: ${body}`;
      }),
    };
  }

  /** The reply that answers the comment, once one was begun. */
  consultationFor(threadId: string, triggerCommentId: string): LocalThreadComment | null {
    const [row] = this.#select("thread_id = ? AND trigger_comment_id = ?", threadId, triggerCommentId);
    return row ? toComment(row) : null;
  }

  /** Begins a reply, or stores one that failed before it began. */
  insertConsultation(
    { threadId, parentCommentId, ...consultation }: Consultation,
    status: ConsultationStatus = "thinking",
    body = "",
  ): LocalThreadComment {
    const { runId, triggerCommentId, engineId, label } = consultation;
    const record = JSON.stringify(modelConsultationMetadata({ ...consultation, costLabel: null, status }));
    const name = cutText(label, MAX_AUTHOR_NAME);
    const now = new Date().toISOString();
    return this.#database.transaction(() => {
      this.#database.sqlite
        .prepare(
          `INSERT INTO thread_comments (id, thread_id, parent_comment_id, author_kind, author_name, author_engine_id,
             body, consultation_run_id, trigger_comment_id, consultation_json, created_at, updated_at)
           VALUES (?, ?, ?, 'model', ?, ?, ?, ?, ?, ?, ?, ?)`,
        )
        .run(runId, threadId, parentCommentId, name, engineId, body, runId, triggerCommentId, record, now, now);
      touchThread(this.#database, threadId, now);
      return toComment(this.#select("id = ?", runId)[0]!);
    });
  }

  /** Ends a reply that still thinks, with its answer or with why there is none. False for any other. */
  finalizeConsultation(runId: string, end: ConsultationEnd): boolean {
    return this.#database.transaction(() => {
      const [reply] = this.#select("consultation_run_id = ? AND author_kind = 'model'", runId);
      const record = reply && consultationOf(reply);
      if (record?.status !== "thinking") return false;
      const { status, body } = consultationOutcome(end);
      const now = new Date().toISOString();
      this.#database.sqlite
        .prepare("UPDATE thread_comments SET body = ?, consultation_json = ?, updated_at = ? WHERE id = ?")
        .run(cutText(body, COMMENT_BODY_MAX), JSON.stringify({ ...record, status }), now, reply!.id);
      touchThread(this.#database, reply!.threadId, now);
      return true;
    });
  }

  /** Every reply that still waits for its model. */
  thinking(): { runId: string; threadId: string }[] {
    return this.#select("consultation_json ->> '$.status' = 'thinking'").map(({ id, threadId }) => ({
      runId: id,
      threadId,
    }));
  }

  #select(condition: string, ...values: string[]): CommentRow[] {
    return this.#database.sqlite
      .prepare(`SELECT ${COMMENT_COLUMNS} FROM thread_comments WHERE ${condition}`)
      .all(...values) as CommentRow[];
  }
}

function consultationOutcome({ outcome, finalMessage, errorMessage }: ConsultationEnd): {
  status: ConsultationStatus;
  body: string;
} {
  const answer = finalMessage?.trim();
  if (outcome === "done" && answer) return { status: "answered", body: answer };
  if (outcome === "cancelled") return { status: "cancelled", body: CANCELLED };
  return { status: "error", body: errorMessage?.trim() || FAILED };
}
