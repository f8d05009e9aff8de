import { z } from "zod";
import { ACTIONABLE_CHECK_CONCLUSIONS } from "#lib/runtime/github/conclusions.ts";
import { splitRepo } from "#lib/runtime/github/github-api.ts";
import { filledText, flag, numberOrNull, record, text, textOrNull } from "#lib/runtime/github/reply-fields.ts";
import type { PullRequestKey } from "../storage/github-watch.ts";
import type { Ask, RateLimit, Snapshot } from "./snapshots.ts";
import { answer, RATE_LIMIT, SNAPSHOT_FIELDS, toRateLimit, toSnapshot } from "./snapshots.ts";

export type Author = { login: string | null; isBot: boolean; association: string | null };

/** A review as a whole, or a comment in one of its threads. */
export type Feedback = {
  kind: "review" | "comment";
  id: number;
  author: Author;
  body: string;
  url: string | null;
  /** When others could first read it, in milliseconds since the epoch. A comment is written before its review is sent. */
  at: number | null;
  /** What a review came to, such as "changes_requested"; null for a comment. */
  reviewState: string | null;
  /** The first comment of the thread; null for a review. */
  rootCommentId: number | null;
  /** The thread is settled. */
  isSettled: boolean;
  /** Where a comment stands: the file, and the line as far as the file still has it. */
  place: string | null;
};

/** A pull request from near. */
export type PullRequestDetail = Snapshot & {
  conflicts: boolean;
  /** Reviews first, then comments, the oldest of each first. */
  feedback: Feedback[];
  /** A check of the newest commit failed. */
  isFailing: boolean;
  /** Who the person is on GitHub. */
  viewerLogin: string | null;
  rateLimit: RateLimit;
};

const AUTHOR = "author { __typename login } authorAssociation";
const DETAIL_QUERY = `query($owner: String!, $name: String!, $number: Int!) {
  ${RATE_LIMIT}
  viewer { login }
  repository(owner: $owner, name: $name) {
    pullRequest(number: $number) {
      ${SNAPSHOT_FIELDS} mergeable
      reviews(last: 30) { totalCount nodes { databaseId state body url submittedAt ${AUTHOR} } }
      reviewThreads(last: 40) {
        totalCount
        nodes {
          isResolved
          comments(last: 10) { nodes { databaseId state body url path line createdAt ${AUTHOR} replyTo { databaseId } pullRequestReview { submittedAt } } }
        }
      }
      commits(last: 1) {
        nodes {
          commit {
            oid
            statusCheckRollup {
              state
              contexts(first: 100) {
                nodes {
                  __typename
                  ... on CheckRun { conclusion }
                  ... on StatusContext { state }
                }
              }
            }
          }
        }
      }
    }
  }
}`;

/** Only the person who writes it can see such a review or comment. */
const DRAFT = "PENDING";

const authorSchema = { author: record({ __typename: text, login: filledText }), authorAssociation: textOrNull };
const itemSchema = { databaseId: numberOrNull, state: text, body: text, url: textOrNull, ...authorSchema };
const reviewSchema = record({ ...itemSchema, submittedAt: text });
const commentSchema = record({
  ...itemSchema,
  createdAt: text,
  path: filledText,
  line: numberOrNull,
  replyTo: record({ databaseId: numberOrNull }),
  pullRequestReview: record({ submittedAt: filledText }),
});
const threadSchema = record({ isResolved: flag, comments: z.object({ nodes: z.array(commentSchema) }) });
/** A check run has a conclusion, a status that somebody reported has a state. */
const checkSchema = record({ conclusion: textOrNull, state: textOrNull });
const rollupSchema = z.object({ contexts: z.object({ nodes: z.array(checkSchema) }) }).nullable();
// GitHub leaves out lists that took too long. Then nothing may be taken for handled.
const detailSchema = z.object({
  mergeable: textOrNull,
  reviews: z.object({ nodes: z.array(reviewSchema) }),
  reviewThreads: z.object({ nodes: z.array(threadSchema) }),
  commits: z.object({ nodes: z.array(z.object({ commit: z.object({ statusCheckRollup: rollupSchema }) })) }),
});
const answerSchema = record({
  viewer: record({ login: filledText }),
  repository: record({ pullRequest: z.unknown().optional() }),
});

/** What reviewers and checks say of a pull request; null when GitHub does not give it. */
export async function fetchDetail(ask: Ask, key: PullRequestKey): Promise<PullRequestDetail | null> {
  const { owner, name } = splitRepo(key.repoFullName);
  const data = await answer(ask, DETAIL_QUERY, { owner, name, number: key.number });
  return parseDetail(data, key);
}

export function parseDetail(data: Record<string, unknown>, key: PullRequestKey): PullRequestDetail | null {
  const { repository, viewer } = answerSchema.parse(data);
  const snapshot = toSnapshot(repository.pullRequest, key);
  if (!snapshot) return null;
  const detail = detailSchema.safeParse(repository.pullRequest).data;
  if (!detail) throw new Error("GitHub gave only a part of what reviewers said.");
  const { commits, mergeable, reviews, reviewThreads } = detail;
  const checks = commits.nodes[0]?.commit.statusCheckRollup?.contexts.nodes ?? [];
  const comments = reviewThreads.nodes.flatMap(({ comments, isResolved }) =>
    comments.nodes.flatMap((comment) => toComment(comment, isResolved)),
  );
  return {
    ...snapshot,
    conflicts: mergeable === "CONFLICTING",
    feedback: [...reviews.nodes.flatMap(toReview).sort(byId), ...comments.sort(byId)],
    isFailing: checks.some(({ conclusion, state }) => hasFailed((conclusion ?? state ?? "").toLowerCase())),
    viewerLogin: viewer.login,
    rateLimit: toRateLimit(data),
  };
}

type Item = Pick<z.infer<typeof reviewSchema>, keyof typeof itemSchema>;

function toReview({ submittedAt, ...review }: z.infer<typeof reviewSchema>): Feedback[] {
  const more = { reviewState: review.state.toLowerCase(), rootCommentId: null, isSettled: false, place: null };
  return toFeedback("review", review, submittedAt).map((item) => ({ ...item, ...more }));
}

function toComment(
  { createdAt, line, path, pullRequestReview, replyTo, ...comment }: z.infer<typeof commentSchema>,
  isResolved: boolean,
): Feedback[] {
  return toFeedback("comment", comment, pullRequestReview.submittedAt ?? createdAt).map((item) => ({
    ...item,
    reviewState: null,
    rootCommentId: replyTo.databaseId ?? item.id,
    isSettled: isResolved,
    place: path && line !== null ? `${path}:${line}` : path,
  }));
}

function toFeedback<Kind extends Feedback["kind"]>(kind: Kind, item: Item, at: string) {
  const { author, authorAssociation: association, body, databaseId: id, state, url } = item;
  if (id === null || state === DRAFT) return [];
  const { __typename: type, login } = author;
  const isBot = type === "Bot" || /\[bot\]$/i.test(login ?? "");
  return [{ kind, id, author: { login, isBot, association }, body, url, at: Date.parse(at) || null }];
}

function hasFailed(outcome: string): boolean {
  return outcome === "error" || ACTIONABLE_CHECK_CONCLUSIONS.includes(outcome);
}

function byId(a: Feedback, b: Feedback): number {
  return a.id - b.id;
}
