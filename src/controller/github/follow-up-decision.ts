import type { GithubFollowUpCapabilities } from "#ipc/github.ts";
import type { RunWindow, WatchMarks } from "../storage/github-watch.ts";
import type { Author, Feedback, PullRequestDetail } from "./feedback.ts";
import { LOCAL_COMMENT_MARKER } from "./run-context.ts";

/** How long reviewers must have been silent, so that one run answers all that they write in a go. */
export const REVIEW_DEBOUNCE_MS = 90_000;
const WRITE_ACCESS: readonly string[] = ["OWNER", "MEMBER", "COLLABORATOR"];

/** By what the words of the thread's own agents are known, which appear in the person's name. */
export type OwnWords = { posted: ReadonlySet<string>; runWindows: readonly RunWindow[] };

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
  own: OwnWords;
  capabilities: GithubFollowUpCapabilities;
  now: number;
};

/** What there is to do about a pull request since the last time. */
export function decideFollowUp({ detail, marks, own, capabilities, now }: Decided): FollowUpDecision {
  const news = capabilities.addressReviewComments
    ? detail.feedback.filter(
        (item) => isAfter(marks, item) && reviewFeedbackActionable(item) && !isOwn(item, detail.viewerLogin, own),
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
function reviewFeedbackActionable({ body, isSettledReply, author, kind, reviewState }: Feedback): boolean {
  if (kind === "review") return reviewState === "changes_requested";
  return body.trim() !== "" && !(author.isBot && isSettledReply);
}

/** Whether an agent of the thread wrote it. */
export function isOwn(
  { at, author, body, id, kind }: Pick<Feedback, "at" | "author" | "body" | "id" | "kind">,
  viewerLogin: string | null,
  { posted, runWindows }: OwnWords,
): boolean {
  if (posted.has(`${kind === "review" ? "review" : "review_comment"}:${id}`)) return true;
  if (!viewerLogin || author.login?.toLowerCase() !== viewerLogin.toLowerCase()) return false;
  if (body.includes(LOCAL_COMMENT_MARKER)) return true;
  return at !== null && runWindows.some(([start, end]) => at >= start && (end === null || at <= end));
}

/** Many bots answer anybody, in words that they were given: below an outsider's comment these are the outsider's. */
function mayRepeatOutsider({ author, id, rootCommentId }: Feedback, feedback: readonly Feedback[]): boolean {
  return (
    author.isBot &&
    rootCommentId !== null &&
    feedback.some((item) => item.rootCommentId === rootCommentId && item.id < id && !isTrustedAuthor(item.author))
  );
}

/** Whoever may push to the repository may have an agent do it, as may the apps that its owners let in. */
function isTrustedAuthor({ association, isBot }: Author): boolean {
  return isBot || WRITE_ACCESS.includes(association?.toUpperCase() ?? "");
}
