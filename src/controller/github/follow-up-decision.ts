import type { GithubFollowUpCapabilities } from "#ipc/github.ts";
import type { WatchMarks } from "../storage/github-watch.ts";
import type { Author, Feedback, PullRequestDetail } from "./feedback.ts";
import { LOCAL_COMMENT_MARKER } from "./run-context.ts";

/** How long reviewers must have been silent, so that one run answers all that they write in a go. */
export const REVIEW_DEBOUNCE_MS = 90_000;
const WRITE_ACCESS: readonly string[] = ["OWNER", "MEMBER", "COLLABORATOR"];

export type FollowUpDecision = {
  /** The commit whose checks need a fix. */
  failingSha: string | null;
  address: Feedback[];
  /** What only the person can have answered. */
  held: Feedback[];
  waitingForQuiet: boolean;
  /** How far things are handled once this decision is carried out. */
  marks: WatchMarks;
};

type Decided = {
  detail: PullRequestDetail;
  marks: WatchMarks;
  /** What agents are known to have written in the person's name, each as "kind:id". */
  posted: ReadonlySet<string>;
  capabilities: GithubFollowUpCapabilities;
  now: number;
};

/** What there is to do about a pull request since the last time. */
export function decideFollowUp({ detail, marks, posted, capabilities, now }: Decided): FollowUpDecision {
  const news = capabilities.addressReviewComments
    ? detail.feedback.filter(
        (item) => isAfter(marks, item) && reviewFeedbackActionable(item) && !isOwn(item, detail.viewerLogin, posted),
      )
    : [];
  const isTrusted = (item: Feedback) => isTrustedAuthor(item.author) && !mayRepeatOutsider(item, detail.feedback);
  const address = news.filter(isTrusted);
  const waitingForQuiet = address.some(({ at }) => at !== null && now - at < REVIEW_DEBOUNCE_MS);
  const isNewFailure = detail.isFailing && detail.headSha !== null && detail.headSha !== marks.ciHandledSha;
  const latest = baselineMarks(detail);
  return {
    failingSha: isNewFailure && capabilities.autoFixFailingCi ? detail.headSha : null,
    address: waitingForQuiet ? [] : address,
    held: waitingForQuiet ? [] : news.filter((item) => !isTrusted(item)),
    waitingForQuiet,
    marks: {
      reviewMark: waitingForQuiet ? marks.reviewMark : Math.max(marks.reviewMark, latest.reviewMark),
      commentMark: waitingForQuiet ? marks.commentMark : Math.max(marks.commentMark, latest.commentMark),
      handledUntil: waitingForQuiet ? marks.handledUntil : Math.max(marks.handledUntil, latest.handledUntil),
      ciHandledSha: latest.ciHandledSha ?? marks.ciHandledSha,
    },
  };
}

/** Counts all that is there as handled. */
export function baselineMarks({ feedback, headSha, isFailing }: PullRequestDetail): WatchMarks {
  const highest = (kind: Feedback["kind"]) =>
    feedback.reduce((mark, item) => (item.kind === kind ? Math.max(mark, item.id) : mark), 0);
  return {
    reviewMark: highest("review"),
    commentMark: highest("comment"),
    handledUntil: feedback.reduce((until, { at }) => Math.max(until, at ?? 0), 0),
    ciHandledSha: isFailing ? headSha : null,
  };
}

/** Numbers are given when a review is begun, so one that took longer than another has the lower number. */
function isAfter({ commentMark, handledUntil, reviewMark }: WatchMarks, { at, id, kind }: Feedback): boolean {
  return id > (kind === "review" ? reviewMark : commentMark) || (at !== null && at > handledUntil);
}

/** The comments of a review stand for themselves, so a review counts only when it asks for changes. */
function reviewFeedbackActionable({ author, body, id, isSettled, kind, reviewState, rootCommentId }: Feedback) {
  if (kind === "review") return reviewState === "changes_requested";
  const isReply = rootCommentId !== id;
  return body.trim() !== "" && !(author.isBot && isReply && isSettled);
}

/** Whether an agent wrote it, and not the person, who reviews their own projects under the same name. */
function isOwn({ author, body, id, kind }: Feedback, viewerLogin: string | null, posted: ReadonlySet<string>): boolean {
  if (posted.has(`${kind === "review" ? "review" : "review_comment"}:${id}`)) return true;
  return (
    viewerLogin !== null &&
    viewerLogin.toLowerCase() === author.login?.toLowerCase() &&
    body.includes(LOCAL_COMMENT_MARKER)
  );
}

/**
 * Many bots answer anybody, in words that they were given: below an outsider's comment these are the outsider's. Of a long
 * thread only the latest comments are known, so anybody may have written before them.
 */
function mayRepeatOutsider({ author, id, rootCommentId }: Feedback, feedback: readonly Feedback[]): boolean {
  if (!author.isBot || rootCommentId === null) return false;
  const before = feedback.filter((item) => item.rootCommentId === rootCommentId && item.id <= id);
  return before.every((item) => item.id !== rootCommentId) || before.some((item) => !isTrustedAuthor(item.author));
}

/** Whoever may push to the repository may have an agent do it, as may the apps that its owners let in. */
function isTrustedAuthor({ association, isBot }: Author): boolean {
  return isBot || WRITE_ACCESS.includes(association?.toUpperCase() ?? "");
}
