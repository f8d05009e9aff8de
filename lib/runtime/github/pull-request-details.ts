/*
 * Gathers a pull request, its commits, its changed files and, if asked, its reviews into one
 * record of bounded size. The requests run side by side, their replies go through schemas that put
 * defaults for absent or mistyped fields, and patches are then cut to a budget the files share. A
 * failed review request becomes a message in the result, while a failure of one of the others
 * rejects the call. What was left out is told by flags, so a reader can tell a short list from a
 * cut one.
 */
import type { z } from "zod";
import { cutText } from "#shared/cut-text.ts";
import type { GithubApi } from "./github-api.ts";
import { filledText, flag, list, number, record, text, textOrNull } from "./reply-fields.ts";
import type { PullRequestAccess, ReviewDecision, ReviewState, UnresolvedThread } from "./review-threads.ts";
import { fetchPullRequestReviewState } from "./review-threads.ts";

/**
 * One page is read and no further one, and GitHub gives at most 100 entries a page. A higher
 * number here would not bring more.
 */
const DETAILS_MAX_COMMITS = 100;
const DETAILS_MAX_FILES = 100;
const DETAILS_MAX_PATCH_CHARS = 4_000;
/**
 * Shared by the patches of one pull request: sixteen of the full 4,000 characters use it up.
 */
const DETAILS_PATCH_BUDGET_CHARS = 64_000;
const SHORT_SHA_LENGTH = 12;

export type PullRequestFile = {
  filename: string;
  status: string;
  additions: number;
  deletions: number;
  previousFilename: string | null;
  /**
   * Null when GitHub gave no patch, and also when the budget was spent before this file;
   * `patchTruncated` is true just in the second case.
   */
  patch: string | null;
  patchTruncated: boolean;
};

export type PullRequestDetails = {
  repoFullName: string;
  number: number;
  url: string;
  title: string;
  state: "open" | "closed";
  merged: boolean;
  draft: boolean;
  author: string | null;
  baseRef: string;
  headRef: string;
  /**
   * In full, unlike the shortened ones in `commits`.
   */
  headSha: string;
  createdAt: string;
  mergedAt: string | null;
  additions: number;
  deletions: number;
  changedFiles: number;
  reviewDecision: ReviewDecision;
  /**
   * Also 0 when reviews were not asked for or could not be read, so look at `reviewStateError`
   * before taking it for "none open".
   */
  unresolvedReviewCount: number;
  unresolvedReviewThreads: UnresolvedThread[];
  reviews: ReviewState["reviews"];
  /** Why there is nothing to tell of reviews; null when they could be read, or nobody asked for them. */
  reviewStateError: string | null;
  body: string;
  commits: { sha: string; message: string }[];
  commitsTruncated: boolean;
  files: PullRequestFile[];
  filesTruncated: boolean;
};

const pullSchema = record({
  number,
  html_url: text,
  title: text,
  state: text,
  merged: flag,
  draft: flag,
  user: record({ login: filledText }),
  base: record({ ref: text }),
  head: record({ ref: text, sha: text }),
  created_at: text,
  merged_at: textOrNull,
  additions: number,
  deletions: number,
  changed_files: number,
  commits: number,
  body: text,
});
const commitsSchema = list(record({ sha: text, commit: record({ message: text }) }));
const filesSchema = list(
  record({
    filename: text,
    status: text,
    additions: number,
    deletions: number,
    previous_filename: textOrNull,
    patch: textOrNull,
  }),
);

/** What a pull request holds, cut so that it fits an agent's context. */
export async function getPullRequestDetails(
  github: GithubApi,
  { includeReviewState = false, ...access }: PullRequestAccess & { includeReviewState?: boolean },
): Promise<PullRequestDetails> {
  const { token, fullName, prNumber } = access;
  const path = `/repos/${fullName}/pulls/${prNumber}`;
  const page = (name: string, count: number) => `${path}/${name}?per_page=${count}`;
  // The catch turns a failed review request into a value; without it, Promise.all would reject and
  // the other three replies would be lost. Null stands for reviews nobody asked for.
  const [pullReply, commitsReply, filesReply, reviewReply] = await Promise.all([
    github.ghGetJson({ token, path, stage: "Get pull request" }),
    github.ghGetJson({ token, path: page("commits", DETAILS_MAX_COMMITS), stage: "List pull request commits" }),
    github.ghGetJson({ token, path: page("files", DETAILS_MAX_FILES), stage: "List pull request files" }),
    // The rest helps without it.
    includeReviewState ? fetchPullRequestReviewState(github, access).catch((error: Error) => error) : null,
  ]);
  const pull = pullSchema.parse(pullReply);
  const commits = commitsSchema.parse(commitsReply);
  const files = cutPatches(filesSchema.parse(filesReply));
  // A failure and a request not made both end as null here, and so share the empty defaults below.
  // The message is taken from `reviewReply` itself.
  const review = reviewReply instanceof Error ? null : reviewReply;
  return {
    repoFullName: fullName,
    number: pull.number,
    url: pull.html_url,
    title: pull.title,
    state: pull.state === "closed" ? "closed" : "open",
    merged: pull.merged,
    draft: pull.draft,
    author: pull.user.login,
    baseRef: pull.base.ref,
    headRef: pull.head.ref,
    headSha: pull.head.sha,
    createdAt: pull.created_at,
    mergedAt: pull.merged_at,
    additions: pull.additions,
    deletions: pull.deletions,
    changedFiles: pull.changed_files,
    reviewDecision: review?.reviewDecision ?? null,
    unresolvedReviewCount: review?.unresolvedCount ?? 0,
    unresolvedReviewThreads: review?.unresolvedThreads ?? [],
    reviews: review?.reviews ?? [],
    reviewStateError: reviewReply instanceof Error ? reviewReply.message : null,
    body: pull.body,
    commits: commits.map(({ sha, commit }) => ({ sha: sha.slice(0, SHORT_SHA_LENGTH), message: commit.message })),
    commitsTruncated: pull.commits > commits.length,
    files,
    filesTruncated: pull.changed_files > files.length,
  };
}

/** The newest commit of a pull request. */
export async function fetchHeadSha(
  github: GithubApi,
  { token, fullName, prNumber }: PullRequestAccess,
): Promise<string> {
  const path = `/repos/${fullName}/pulls/${prNumber}`;
  // An empty string when the reply names no head, since the schema fills in absent fields instead
  // of throwing.
  return pullSchema.parse(await github.ghGetJson({ token, path, stage: "Get pull request" })).head.sha;
}

/** The first files keep their changes, until these are too many in all. */
function cutPatches(files: z.infer<typeof filesSchema>): PullRequestFile[] {
  // The callback lowers this from file to file, so the result depends on the files being taken in
  // their order.
  let budget = DETAILS_PATCH_BUDGET_CHARS;
  return files.map(({ previous_filename: previousFilename, patch: whole, ...file }) => {
    // The last patch to get anything may get less than 4,000: with 1,000 left it is cut to 1,000.
    // At 0 the patch becomes null, not an empty text.
    const patch = whole === null || budget === 0 ? null : cutText(whole, Math.min(DETAILS_MAX_PATCH_CHARS, budget));
    budget -= patch?.length ?? 0;
    // Compares with the patch as it came, so one that fits and one that was null from the start
    // both count as whole.
    return { ...file, previousFilename, patch, patchTruncated: patch !== whole };
  });
}
