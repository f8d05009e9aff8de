import type { LocalForumAuthor } from "#ipc/forum.ts";
import { systemBotName } from "#lib/bots/bot-seeds.ts";
import type { ForumAuthor } from "#lib/forum/author.ts";

/** The values of a row's user and bot columns. */
export function authorColumns(author: ForumAuthor): [userId: string | null, botSlug: string | null] {
  return "userId" in author ? [author.userId, null] : [null, author.botSlug];
}

/** An author as it leaves the store. The person has no name here: main knows it. */
export function authorRecord(userId: string | null, botSlug: string | null): LocalForumAuthor {
  return {
    userId,
    botSlug,
    name: botSlug && (systemBotName(botSlug) ?? botSlug),
    avatarUrl: null,
    title: null,
  };
}
