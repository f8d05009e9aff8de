import type { ForumAuthor } from "#lib/forum/author.ts";
import type { Summons } from "#lib/forum-agents/summons.ts";
import type { Connection } from "../connection.ts";
import type { Database } from "../database.ts";
import type { LocalForum } from "../forum/forum.ts";
import type { TarnScopeRow, TarnScopes } from "./scopes.ts";

type ScopeTopicsOptions = { database: Database; forum: LocalForum; scopes: TarnScopes };

/** The forum topic in which each scope's conversation goes on. Its first post opens it. */
export class ScopeTopics {
  readonly #options: ScopeTopicsOptions;
  readonly #sqlite: Connection;

  constructor(options: ScopeTopicsOptions) {
    this.#options = options;
    this.#sqlite = options.database.sqlite;
  }

  /** Posts in a scope's conversation, which the person's word opens again. `inserted` writes what else belongs to the post, in the same transaction. */
  post(
    scope: TarnScopeRow,
    { author, body }: { author: ForumAuthor; body: string },
    inserted?: (topicId: string, postId: string) => void,
  ): { topicId: string; postId: string; summons: Summons } {
    const { forum, scopes } = this.#options;
    const { scopeKey, projectId, topicId } = scope;
    if (topicId && "userId" in author) forum.setState({ topicId, state: "open" });
    if (topicId) return { topicId, ...forum.reply({ topicId, author, body }, (postId) => inserted?.(topicId, postId)) };
    return forum.createTopic(
      { projectId, title: scopes.topicTitle(scope), topicType: "question", author, body },
      (newTopicId, postId) => {
        scopes.setTopic(scopeKey, newTopicId);
        inserted?.(newTopicId, postId);
      },
    );
  }

  newestPostId(topicId: string): string {
    const newest = this.#sqlite.prepare(
      "SELECT id FROM forum_posts WHERE topic_id = ? ORDER BY created_at DESC, rowid DESC LIMIT 1",
    );
    return newest.get(topicId)!["id"] as string;
  }

  /** The person's last word there, or null. It goes by the order of the posts, which no clock changes. */
  newestHumanPostId(topicId: string): string | null {
    const newest = this.#sqlite.prepare(
      "SELECT id FROM forum_posts WHERE topic_id = ? AND author_user_id IS NOT NULL ORDER BY rowid DESC LIMIT 1",
    );
    return (newest.get(topicId)?.["id"] as string | undefined) ?? null;
  }
}
