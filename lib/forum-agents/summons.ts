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

export const NO_SUMMONS: Summons = Object.freeze({ pending: [], notice: null });
