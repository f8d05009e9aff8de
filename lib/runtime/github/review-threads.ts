import { z } from "zod";
import type { GithubApi, RepoAccess } from "./github-api.ts";
import { splitRepo } from "./github-api.ts";
import { filledText, flag, list, numberOrNull, record, text, textOrNull } from "./reply-fields.ts";
import { capReviewCommentBody } from "./review-comment-body.ts";

const PR_REVIEW_STATE_QUERY = `query PullRequestReviewState($owner: String!, $repo: String!, $pr: Int!) {
  repository(owner: $owner, name: $repo) {
    pullRequest(number: $pr) {
      reviewDecision
      reviewThreads(first: 100) {
        nodes { isResolved comments(first: 1) { nodes { databaseId path line author { login } body } } }
      }
    }
  }
}`;

const REVIEW_THREADS_QUERY = `query ReviewThreads($owner: String!, $repo: String!, $pr: Int!) {
  repository(owner: $owner, name: $repo) {
    pullRequest(number: $pr) {
      reviewThreads(first: 100) { nodes { id comments(first: 100) { nodes { databaseId } } } }
    }
  }
}`;

const RESOLVE_THREAD_MUTATION = `mutation ResolveReviewThread($threadId: ID!) {
  resolveReviewThread(input: { threadId: $threadId }) { thread { isResolved } }
}`;

const reviewDecisionSchema = z.enum(["APPROVED", "CHANGES_REQUESTED", "REVIEW_REQUIRED"]).nullable().catch(null);
export type ReviewDecision = z.infer<typeof reviewDecisionSchema>;

export type UnresolvedThread = {
  /** The thread's first comment, by which it is answered and resolved. */
  commentId: number;
  path: string | null;
  line: number | null;
  author: string | null;
  body: string;
};

export type ReviewState = {
  reviewDecision: ReviewDecision;
  unresolvedThreads: UnresolvedThread[];
  unresolvedCount: number;
};

export type PullRequestAccess = RepoAccess & { prNumber: number };

const firstComment = record({
  databaseId: numberOrNull,
  path: textOrNull,
  line: numberOrNull,
  author: record({ login: filledText }),
  body: text,
});
const reviewState = inPullRequest({
  reviewDecision: reviewDecisionSchema,
  reviewThreads: record({
    nodes: list(record({ isResolved: flag, comments: record({ nodes: list(firstComment) }) })),
  }),
});
const threadComments = inPullRequest({
  reviewThreads: record({
    nodes: list(record({ id: text, comments: record({ nodes: list(record({ databaseId: numberOrNull })) }) })),
  }),
});
const resolution = record({ resolveReviewThread: record({ thread: record({ isResolved: flag }) }) });

/** What the reviewers of a pull request decided, and which of their threads are open. */
export async function fetchPullRequestReviewState(
  github: GithubApi,
  { token, fullName, prNumber }: PullRequestAccess,
): Promise<ReviewState> {
  const { owner, name: repo } = splitRepo(fullName);
  const data = await github.ghGraphQL(token, PR_REVIEW_STATE_QUERY, { owner, repo, pr: prNumber });
  const { reviewDecision, reviewThreads } = reviewState.parse(data).repository.pullRequest;
  const unresolvedThreads = reviewThreads.nodes.flatMap(({ isResolved, comments }): UnresolvedThread[] => {
    const { databaseId: commentId = null, path, line, author, body } = comments.nodes[0] ?? {};
    if (isResolved || commentId === null) return [];
    return [
      {
        commentId,
        path: path ?? null,
        line: line ?? null,
        author: author?.login ?? null,
        body: capReviewCommentBody(body ?? ""),
      },
    ];
  });
  return { reviewDecision, unresolvedThreads, unresolvedCount: unresolvedThreads.length };
}

/** Resolves the review thread that holds a comment. False when there is none, or GitHub left it open. */
export async function resolveReviewThreadForComment(
  github: GithubApi,
  { token, fullName, prNumber, commentId }: PullRequestAccess & { commentId: number },
): Promise<boolean> {
  const { owner, name: repo } = splitRepo(fullName);
  const data = await github.ghGraphQL(token, REVIEW_THREADS_QUERY, { owner, repo, pr: prNumber });
  const { nodes } = threadComments.parse(data).repository.pullRequest.reviewThreads;
  const thread = nodes.find(({ comments }) => comments.nodes.some(({ databaseId }) => databaseId === commentId));
  if (!thread) return false;
  const resolved = await github.ghGraphQL(token, RESOLVE_THREAD_MUTATION, { threadId: thread.id });
  return resolution.parse(resolved).resolveReviewThread.thread.isResolved;
}

function inPullRequest<Fields extends z.ZodRawShape>(fields: Fields) {
  return record({ repository: record({ pullRequest: record(fields) }) });
}
