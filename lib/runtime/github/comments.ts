/*
 * Posts a reply in a review thread or a comment on a pull request, by one request each, and
 * returns the address and id that GitHub gave it.
 */
import type { GithubApi } from "./github-api.ts";
import { numberOrNull, record, text } from "./reply-fields.ts";
import type { PullRequestAccess } from "./review-threads.ts";

export type PostedComment = { url: string; id: number | null };

/**
 * The reply can be null even though the comment was posted, so its fields are read through the
 * schema and not directly.
 */
const postedSchema = record({ html_url: text, id: numberOrNull }).transform(
  ({ html_url: url, id }): PostedComment => ({ url, id }),
);

/** Answers in the thread of a review comment. */
export async function replyToReviewComment(
  github: GithubApi,
  { token, fullName, prNumber, commentId, body }: PullRequestAccess & { commentId: number; body: string },
): Promise<PostedComment> {
  const path = `/repos/${fullName}/pulls/${prNumber}/comments/${commentId}/replies`;
  return postedSchema.parse(
    await github.ghPostJson({ token, path, body: { body }, action: "reply to review comment" }),
  );
}

/** Comments on the pull request as a whole. */
export async function postPrComment(
  github: GithubApi,
  { token, fullName, prNumber, body }: PullRequestAccess & { body: string },
): Promise<PostedComment> {
  // GitHub keeps the general comments of a pull request under the issue of the same number.
  const path = `/repos/${fullName}/issues/${prNumber}/comments`;
  return postedSchema.parse(await github.ghPostJson({ token, path, body: { body }, action: "post PR comment" }));
}
