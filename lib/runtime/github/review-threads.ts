/*
 * Reads the reviews of a pull request and resolves its threads, through GitHub's GraphQL API.
 * Replies pass through schemas that give each missing level a default, so the code can reach into
 * them without checks. A reader is given the id of a thread's first comment; to resolve the
 * thread, `resolveReviewThreadForComment` looks up the thread that holds the comment and then
 * sends that thread's own id.
 */
import { z } from "zod";
import type { GithubApi, RepoAccess } from "./github-api.ts";
import { splitRepo } from "./github-api.ts";
import { filledText, flag, list, numberOrNull, record, text, textOrNull } from "./reply-fields.ts";
import { capReviewCommentBody } from "./review-comment-body.ts";

/**
 * Takes the last 30 reviews, the first 100 threads and 30 comments of each. The counts drawn from
 * it reach no further.
 */
const PR_REVIEW_STATE_QUERY = `query PullRequestReviewState($owner: String!, $repo: String!, $pr: Int!) {
  repository(owner: $owner, name: $repo) {
    pullRequest(number: $pr) {
      reviewDecision
      reviews(last: 30) { nodes { state author { login } body } }
      reviewThreads(first: 100) {
        nodes { isResolved comments(first: 30) { nodes { databaseId path line author { login } body } } }
      }
    }
  }
}`;

/**
 * Fetches ids without any texts, and up to 100 comments a thread, so a reply that the other query
 * left out can still be found.
 */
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

/**
 * Null when no decision is given, and also for a value not listed here.
 */
const reviewDecisionSchema = z.enum(["APPROVED", "CHANGES_REQUESTED", "REVIEW_REQUIRED"]).nullable().catch(null);
export type ReviewDecision = z.infer<typeof reviewDecisionSchema>;

type Words = { author: string | null; body: string };

export type UnresolvedThread = Words & {
  /** The thread's first comment, by which it is answered and resolved. */
  commentId: number;
  path: string | null;
  line: number | null;
  replies: Words[];
};

export type ReviewState = {
  reviewDecision: ReviewDecision;
  unresolvedThreads: UnresolvedThread[];
  unresolvedCount: number;
  /** What reviewers said of the whole, the oldest first. */
  reviews: (Words & { state: string })[];
};

export type PullRequestAccess = RepoAccess & { prNumber: number };

/**
 * Plain fields rather than a schema, so that comments and reviews can both spread them into their
 * own records.
 */
const wordsSchema = { author: record({ login: filledText }), body: text };
const commentSchema = record({ databaseId: numberOrNull, path: textOrNull, line: numberOrNull, ...wordsSchema });
/**
 * `inPullRequest` stands at the end of the file and can be called here because function
 * declarations are hoisted; as a constant it would throw while the module loads.
 */
const reviewState = inPullRequest({
  reviewDecision: reviewDecisionSchema,
  reviews: record({ nodes: list(record({ state: text, ...wordsSchema })) }),
  reviewThreads: record({
    nodes: list(record({ isResolved: flag, comments: record({ nodes: list(commentSchema) }) })),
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
  const { reviewDecision, reviews, reviewThreads } = reviewState.parse(data).repository.pullRequest;
  const unresolvedThreads = reviewThreads.nodes.flatMap(({ isResolved, comments }): UnresolvedThread[] => {
    const [first, ...replies] = comments.nodes;
    // A thread without a first comment, or whose first comment has no id, is left out too: there
    // would be no `commentId` to answer it by. With A resolved, B open and C empty, the count is
    // 1.
    if (isResolved || !first || first.databaseId === null) return [];
    const { databaseId: commentId, line, path } = first;
    return [{ commentId, path, line, ...toWords(first), replies: replies.map(toWords) }];
  });
  // An approval without words is dropped here but still shows in `reviewDecision`. Pending reviews
  // are drafts that have not been submitted.
  const said = reviews.nodes.filter(({ body, state }) => body.trim() !== "" && state !== "PENDING");
  return {
    reviewDecision,
    unresolvedThreads,
    unresolvedCount: unresolvedThreads.length,
    reviews: said.map((review) => ({ state: review.state.toLowerCase(), ...toWords(review) })),
  };
}

function toWords({ author, body }: { author: { login: string | null }; body: string }): Words {
  // The limit holds for one body at a time, so a thread with many replies can still be long.
  return { author: author.login, body: capReviewCommentBody(body) };
}

/** Resolves the review thread that holds a comment. False when there is none, or GitHub left it open. */
export async function resolveReviewThreadForComment(
  github: GithubApi,
  { token, fullName, prNumber, commentId }: PullRequestAccess & { commentId: number },
): Promise<boolean> {
  const { owner, name: repo } = splitRepo(fullName);
  const data = await github.ghGraphQL(token, REVIEW_THREADS_QUERY, { owner, repo, pr: prNumber });
  const { nodes } = threadComments.parse(data).repository.pullRequest.reviewThreads;
  // Any comment of a thread will do, not just its first, and resolved threads are searched as
  // well.
  const thread = nodes.find(({ comments }) => comments.nodes.some(({ databaseId }) => databaseId === commentId));
  if (!thread) return false;
  const resolved = await github.ghGraphQL(token, RESOLVE_THREAD_MUTATION, { threadId: thread.id });
  // GitHub's own answer decides. A reply without the field reads as false, so success is not
  // claimed without its word.
  return resolution.parse(resolved).resolveReviewThread.thread.isResolved;
}

function inPullRequest<Fields extends z.ZodRawShape>(fields: Fields) {
  // A reply without a repository or a pull request parses into the defaults of the inner fields,
  // such as empty lists, so callers can destructure it right away.
  return record({ repository: record({ pullRequest: record(fields) }) });
}
