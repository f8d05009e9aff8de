/*
 * Takes in what the person says to Tarn, queues a turn for it, and reports how the talk stands.
 * Messages arrive in two ways: send posts them itself under a request id, while recordPost hears
 * of posts written in the forum. Both end in the same turn queue, and the queue is also where
 * repeated requests are recognised. The context is read afresh from the scope's row, its newest
 * turn and the autonomy's state.
 */
import type { z } from "zod";
import type { TarnContext, TarnScope } from "#ipc/tarn.ts";
import { tarn as requests } from "#ipc/tarn.ts";
import { normalizeRunAttachment } from "#lib/attachments/attachment-input.ts";
import type { ForumAuthor } from "#lib/forum/author.ts";
import type { Summons } from "#lib/forum-agents/summons.ts";
import { NO_SUMMONS } from "#lib/forum-agents/summons.ts";
import { requestHash } from "../canonical-json.ts";
import type { Connection } from "../connection.ts";
import type { Database } from "../database.ts";
import type { ForumAttachments } from "../forum/attachments.ts";
import type { LocalTarnAutonomy } from "./autonomy.ts";
import { TarnRefused } from "./refused.ts";
import type { ScopeTopics } from "./scope-topics.ts";
import type { TarnScopeRow, TarnScopes } from "./scopes.ts";
import type { TurnQueue } from "./turn-queue.ts";

/**
 * Shown when the newest turn failed without leaving an error text.
 */
const NO_REPLY = "Tarn could not reply. Send a message to try again.";

const sendRequest = requests["tarn.send"].request;
export type TarnMessage = z.input<typeof sendRequest>;

export type ConversationOptions = {
  database: Database;
  scopes: TarnScopes;
  topics: ScopeTopics;
  turns: TurnQueue;
  autonomy: LocalTarnAutonomy;
  forumAttachments: ForumAttachments;
};

/** The talk between the person and Tarn. Each message of the person queues a turn that answers it. */
export class Conversation {
  readonly #options: ConversationOptions;
  readonly #sqlite: Connection;

  constructor(options: ConversationOptions) {
    this.#options = options;
    this.#sqlite = options.database.sqlite;
  }

  /** Whether the person can talk with Tarn there, and what Tarn is at. */
  context(scope: TarnScope): TarnContext {
    const { scopes, turns } = this.#options;
    const row = scopes.scope(scope);
    const newest = turns.newest(scopes.key(scope));
    const { status, error } = newest ?? {};
    // A pending turn that carries an error has failed an attempt and waits for another, so it
    // counts as failed too. Without any turn both values are undefined and nothing has failed.
    const replyFailed = status === "failed" || (status === "pending" && error !== null);
    return {
      project: this.#project(row?.projectId ?? scope.projectId ?? null),
      topicId: row?.topicId ?? null,
      enabled: row?.enabled ?? false,
      replyFailed,
      working: this.isWorking(scopes.key(scope)),
      lastError: replyFailed ? (error ?? NO_REPLY) : null,
    };
  }

  /** Posts a message of the person in the scope's conversation, once for each request id. */
  async send(raw: TarnMessage): Promise<{ topicId: string; postId: string; summons: Summons }> {
    const request = sendRequest.parse(raw);
    const { database, forumAttachments, topics, turns } = this.#options;
    const hash = requestHash(request);
    // Both checks come before the uploads, so that a refused or repeated message stores no files.
    const { projectId } = this.#enabledScope(request);
    const posted = this.#repeated(request.requestId, hash);
    if (posted) return posted;

    const body = [request.body];
    const files = (request.attachments ?? []).map(normalizeRunAttachment);
    // One file after the other, so that the pictures stand in the post in the order in which they
    // were attached.
    for (const { content: bytes, filename, mediaType } of files) {
      const userId = database.installationId;
      body.push((await forumAttachments.upload({ projectId, filename, mediaType, bytes, userId })).markdown);
    }
    // The files took their time.
    const scope = this.#enabledScope(request);
    // Two sends with one id can both pass the first check while their files upload. Whichever gets
    // here second finds the other's turn and returns that post instead of posting again.
    const postedMeanwhile = this.#repeated(request.requestId, hash);
    if (postedMeanwhile) return postedMeanwhile;

    return topics.post(
      scope,
      { author: { userId: database.installationId }, body: body.join("\n\n") },
      (_topicId, postId) => {
        // The id and hash are kept with the turn, which is where a later repeat looks for them.
        // The post is the person's own, so it fills both post fields.
        turns.add({
          scopeKey: scope.scopeKey,
          postId,
          humanPostId: postId,
          origin: "human",
          request: { id: request.requestId, hash },
        });
      },
    );
  }

  /** Queues a turn for what the person writes in a conversation from anywhere. The caller holds the post's transaction. */
  recordPost({ topicId, postId, author }: { topicId: string; postId: string; author: ForumAuthor }): void {
    const { scopes, turns } = this.#options;
    const scope = "userId" in author ? scopes.ofTopic(topicId) : null;
    // Covers a bot's post, a topic that belongs to no scope, and a scope that is off. A post that
    // the queue already answers gets no second turn.
    if (!scope?.enabled || turns.answersPost(postId)) return;
    turns.add({ scopeKey: scope.scopeKey, postId, humanPostId: postId, origin: "human" });
  }

  #enabledScope(scope: TarnScope): TarnScopeRow {
    const row = this.#options.scopes.scope(scope);
    if (!row?.enabled) throw new TarnRefused("Enable Tarn in this context first.");
    return row;
  }

  /**
   * Null means that the id is new. The hash covers the whole parsed request, so changed
   * attachments also make it a different message.
   */
  #repeated(requestId: string, hash: string) {
    const earlier = this.#options.turns.ofRequest(requestId);
    if (!earlier) return null;
    if (earlier.hash !== hash) throw new TarnRefused("This request id already belongs to a different message.");
    // A repeat reports no summons, so the caller has none to act on twice.
    return { topicId: earlier.topicId, postId: earlier.postId, summons: NO_SUMMONS };
  }

  /** Whether a turn of the scope runs or is about to. */
  isWorking(scopeKey: string): boolean {
    const { autonomy, turns } = this.#options;
    if (autonomy.settings(scopeKey).state !== "active") return false;
    // A running turn counts even when new ones are blocked; a due turn counts only when nothing
    // blocks it. After three failures, for example, a turn may still wait, but the scope is not
    // working.
    return turns.hasRunning(scopeKey) || (autonomy.blockedReason(scopeKey) === null && turns.hasDue(scopeKey));
  }

  #project(id: string | null): TarnContext["project"] {
    // A null id matches no row, and a removed project is left out, so both give null.
    const project = this.#sqlite
      .prepare(
        `SELECT id, name, iif(internal_kind = 'tarn', 'tarn', 'project') AS kind FROM projects
         WHERE id = ? AND removed_at IS NULL`,
      )
      .get(id);
    return (project as TarnContext["project"] | undefined) ?? null;
  }
}
