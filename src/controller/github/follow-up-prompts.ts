/*
 * Builds the Markdown prompts that send an agent to repair failing checks or to answer reviewers.
 * What the checks and reviewers wrote goes through `wrapUntrusted`, while the instructions, the
 * notes on changes and the target lines stay outside that fence. A review prompt joins the
 * instructions, those notes and one block per comment, and comments beyond a limit shrink to a
 * shared digest. The review blocks can also be rendered alone, for a follow-up that already waits
 * and takes on more.
 */
import { wrapUntrusted } from "#lib/agent-runs/untrusted-content.ts";
import { promptText } from "#lib/prompt-text.ts";
import { quoted } from "#lib/quoted.ts";
import type { PullRequestKey } from "../storage/github-watch.ts";
import type { DigestItem } from "./activity-digest.ts";
import { GITHUB_DIGEST_MAX_ITEMS, markdownLink, renderDigestItems } from "./activity-digest.ts";
import type { WakeChange } from "./comment-wakes.ts";
import type { Feedback, PullRequestDetail } from "./feedback.ts";
import { digestExcerpt, trimReviewBody } from "./review-text.ts";
import type { ReviewTarget } from "./run-context.ts";

export const CI_FIX_HEADING = "## CI failure";
export const CI_FIX_PROMPT = `${CI_FIX_HEADING}

CI is failing on this pull request. Investigate the failing checks below, fix the underlying problem on this branch, and push the fix so CI re-runs. If a failure is environmental/flaky rather than caused by this PR, say so instead of forcing a change.

`;
const NO_FAILURE_DETAILS =
  "No machine-readable failure details were available — inspect the failing checks on the PR directly.";
const NEXT = "\n\n---\n\n";

/** `failureText` is what the failed checks say; empty when that could not be read. */
export function ciFixPrompt(failureText: string): string {
  // Empty text is falsy, so the fixed sentence takes its place and stands outside the fence, since
  // it is our own instruction and not CI output.
  return (
    CI_FIX_PROMPT + (failureText ? wrapUntrusted(failureText, { source: "GitHub CI output" }) : NO_FAILURE_DETAILS)
  );
}

/** What a run does about the words of reviewers. */
export function reviewInstructions(): string {
  return promptText("agent-runs/texts/review-follow-up.md");
}

export function reviewPrompt(
  key: PullRequestKey,
  items: readonly Feedback[],
  { changes, detail }: { changes: readonly WakeChange[]; detail: PullRequestDetail },
): string {
  // The notes are either empty or end in a blank line, which is why the targets can follow them
  // below without a separator.
  const notes = wakeChangeNotes(changes, detail.headSha);
  return `${reviewInstructions()}\n\n${notes}${renderReviewTargets(key, items, detail)}`;
}

/** What a run may answer and resolve: a comment's thread, or the pull request itself for a review. */
export function reviewTarget({ repoFullName, number }: PullRequestKey, { rootCommentId }: Feedback): ReviewTarget {
  return { repoFullName, prNumber: number, commentId: rootCommentId };
}

/**
 * The id is that of the thread's first comment, so a reply is listed under the comment that can be
 * answered. Null stays null instead of becoming the string "null".
 */
export function digestItem(key: PullRequestKey, { author, body, rootCommentId, url }: Feedback): DigestItem {
  return {
    kind: "review_comment",
    id: rootCommentId === null ? null : String(rootCommentId),
    key,
    author: author.login,
    excerpt: digestExcerpt(body),
    url,
  };
}

/** What reviewers said, the first of it whole. */
export function renderReviewTargets(
  key: PullRequestKey,
  items: readonly Feedback[],
  { feedback }: Pick<PullRequestDetail, "feedback">,
  whole = GITHUB_DIGEST_MAX_ITEMS,
): string {
  // With twelve items and `whole` at ten, the first ten get blocks of their own and the last two
  // share one digest block. At zero only the digest remains.
  const blocks = items
    .slice(0, whole)
    .map((item) =>
      [
        reviewTargetPrompt(item, feedback),
        "### Target",
        `- **Pull request:** \`${key.repoFullName}\` #${key.number}\n- **Comment:** ${item.rootCommentId ?? "Top-level review"}`,
      ].join("\n\n"),
    );
  const rest = items.slice(whole).map((item) => digestItem(key, item));
  if (rest.length > 0)
    blocks.push(
      [
        `### ${rest.length} more review comments`,
        "Read these with `github_get_pr` before acting; each is a target you may reply to and resolve.",
        fencedDigest(rest, 0),
      ].join("\n\n"),
    );
  return blocks.join(NEXT);
}

function reviewTargetPrompt(
  { author, body, id, place, reviewState, rootCommentId, url }: Feedback,
  feedback: readonly Feedback[],
): string {
  // A reply looks for its thread's first comment in all the feedback, not just in the new items,
  // because that comment may have been handled long ago. Without a match the section is left out.
  // The check of `kind` keeps a review with the same number from being taken for it.
  const answered =
    rootCommentId === id ? undefined : feedback.find((item) => item.kind === "comment" && item.id === rootCommentId);
  // Fields that are null or empty leave falsy entries here, which the filter drops, so no bullet
  // appears without a value.
  const event = [
    "- **Event:** review comment",
    author.login && `- **Reviewer:** ${author.login}`,
    place && `- **Place:** \`${place}\``,
    reviewState && `- **Review state:** ${reviewState}`,
    url && `- **Link:** ${markdownLink("Open comment", url)}`,
  ].filter(Boolean);
  const said = quoted(trimReviewBody(body));
  const sections = [
    "## GitHub event",
    event.join("\n"),
    ...(answered
      ? [`### The comment by @${answered.author.login} that it answers`, quoted(trimReviewBody(answered.body))]
      : []),
    ...(body.trim() ? ["### Reviewer comment", said] : []),
  ];
  return wrapUntrusted(sections.join("\n\n"), { source: "GitHub review webhook" });
}

/** What else happened to the pull request, since an agent may have to act on that first. */
function wakeChangeNotes(changes: readonly WakeChange[], headSha: string | null): string {
  if (changes.length === 0) return "";
  const head = headSha ? ` (head \`${headSha}\`)` : "";
  // The `Record` type makes the compiler ask for a sentence whenever `WakeChange` gains a member.
  const notes: Record<WakeChange, string> = {
    foreign_push: `- Someone other than Tarn pushed to the branch${head}. Work from the current branch state.`,
    merge_conflict: "- The pull request now has merge conflicts with its base branch.",
    check_failure: `- Checks are failing${head}; read them with \`github_get_check_failures\`.`,
  };
  return `## Pull request changes\n\n${changes.map((change) => `${notes[change]}\n`).join("")}\n`;
}

export function fencedDigest(items: readonly DigestItem[], listed: number): string {
  return wrapUntrusted(renderDigestItems(items, listed), { source: "GitHub activity digest" });
}
