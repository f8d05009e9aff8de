import type { GithubFollowUp } from "../storage/runs/github-follow-ups.ts";
import type { DigestItem } from "./activity-digest.ts";
import { GITHUB_DIGEST_MAX_ITEMS, renderDigestItems } from "./activity-digest.ts";
import { CI_FIX_HEADING, CI_FIX_PROMPT, fencedDigest, reviewInstructions } from "./follow-up-prompts.ts";
import type { FollowUpContext, ReviewTarget } from "./run-context.ts";
import { parseFollowUpContext } from "./run-context.ts";

/** How long a prompt may grow while it waits. */
const RUN_PROMPT_MAX_CHARS = 32_000;
const HEADING = "## More GitHub activity";
const EXPLANATION =
  "This follow-up was still waiting to start when more pull request activity arrived. Handle it in this same pass.";
const EXCERPTS =
  "Excerpts are cut short: read the full comments with `github_get_pr` and failing checks with `github_get_check_failures` before acting.";

/** What joins a follow-up that waits. */
export type Activity = {
  items: readonly DigestItem[];
  reviewTargets: readonly ReviewTarget[];
  /** The commit whose checks failed. */
  failingHeadSha?: string;
  /** What reviewers said, so many of the items whole. */
  inFull?(count: number): string;
};

/** The waiting follow-up with more to do; null when it cannot take that on. */
export function foldActivity({ githubContext, prompt }: GithubFollowUp, activity: Activity): GithubFollowUp | null {
  const context = parseFollowUpContext(githubContext);
  if (!context || context.trigger === "pr_comment_command") return null;
  if (context.trigger === "review_feedback" && !context.resolutionAllowed) return null;
  for (const section of digestSections(prompt, context, activity)) {
    const longer = `${prompt.trimEnd()}\n\n---\n\n${section}`;
    if (longer.length <= RUN_PROMPT_MAX_CHARS)
      return { prompt: longer, githubContext: withActivity(context, activity) };
  }
  // What no prompt tells of would never be done.
  return null;
}

/** With as much in full as there is room for, else in excerpts, and else in a line. */
function* digestSections(prompt: string, context: FollowUpContext, activity: Activity): Iterable<string> {
  const { failingHeadSha, inFull, items, reviewTargets } = activity;
  const isNewReview = reviewTargets.length > 0 && context.trigger === "ci_failure";
  const isNewFix = failingHeadSha !== undefined && !prompt.includes(CI_FIX_HEADING);
  const policy = [...(isNewReview ? [reviewInstructions()] : []), ...(isNewFix ? [CI_FIX_PROMPT.trim()] : [])];
  for (let count = Math.min(items.length, GITHUB_DIGEST_MAX_ITEMS); inFull && count > 0; count--)
    yield [HEADING, EXPLANATION, ...policy, inFull(count)].join("\n\n");
  const excerpts = fencedDigest(items, context.digestCount);
  yield [HEADING, `${EXPLANATION} ${EXCERPTS}`, ...policy, excerpts].join("\n\n");
  yield `${HEADING}\n\n${renderDigestItems(items, GITHUB_DIGEST_MAX_ITEMS)}`;
}

function withActivity(context: FollowUpContext, { failingHeadSha, items, reviewTargets }: Activity): FollowUpContext {
  const wake = failingHeadSha ? { ...context.wake, commentOnly: false, failingHeadSha } : context.wake;
  const digestCount = context.digestCount + items.length;
  const [first] = reviewTargets;
  if (!first) return { ...context, wake, digestCount };

  const { installationId, prNumber, repoFullName } = context;
  const isReview = context.trigger !== "ci_failure";
  const subject = isReview ? { repoFullName, prNumber, commentId: context.commentId } : first;
  const earlier = isReview ? (context.targets ?? [subject]) : [];
  const targets = new Map([...earlier, ...reviewTargets].map((target) => [targetKey(target), target]));
  return {
    trigger: "review_feedback",
    // What the run answers unless it names something else. The comment may be on another pull request of the thread.
    ...subject,
    installationId,
    resolutionAllowed: true,
    targets: [...targets.values()],
    wake,
    digestCount,
  };
}

function targetKey({ commentId, prNumber, repoFullName }: ReviewTarget): string {
  return `${repoFullName}#${prNumber}:${commentId}`;
}
