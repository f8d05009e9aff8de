import { FORUM_AGENT_SLUGS } from "#shared/forum-agents/roster.ts";
import type { ForumAuthor } from "../forum/author.ts";

/** A post that may summon specialists. */
export type SummoningPost = {
  projectId: string;
  topicId: string;
  postId: string;
  body: string;
  author: ForumAuthor;
};

/** What came of a post: the specialists' turns that it queued, and what to post when a limit stopped one. */
export type Summons = {
  /** The turns' ids, in order. */
  pending: readonly string[];
  notice: string | null;
};

const CALL = new RegExp(`@(?=(?:${FORUM_AGENT_SLUGS.join("|")})\\b)`, "gi");

/** What others wrote, for a post of the application itself: it looks the same, but summons nobody. */
export function withoutSummons(text: string): string {
  return text.replace(CALL, "@\u2060");
}

export const NO_SUMMONS: Summons = Object.freeze({ pending: [], notice: null });
