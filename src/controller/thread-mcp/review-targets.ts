/*
 * Decides whether a run may resolve a review comment, and throws a GithubRefusal where it may not.
 * Both checks let a run pass that has no context or another trigger than review feedback; the
 * first goes by the context alone, the second by the comment that is to be resolved.
 */
import { GithubRefusal } from "#lib/runtime/github/github-refusal.ts";
import type { GithubReviewRunContext, ReviewTarget } from "../github/run-context.ts";

/** A run that answers a review may resolve what it was started for, unless a reviewer has to decide that. */
export function assertMayResolve(context: GithubReviewRunContext | null): void {
  if (context?.trigger === "review_feedback" && !context.resolutionAllowed)
    throw new GithubRefusal(
      "resolution_not_allowed",
      "This review comment is discussion-only or ambiguous. Leave it open until the reviewer selects an approach or confirms the concern is addressed.",
    );
}

export function assertMayResolveTarget(context: GithubReviewRunContext | null, target: ReviewTarget): void {
  if (context?.trigger !== "review_feedback") return;
  const { repoFullName, prNumber, commentId } = target;
  // A context without a list of targets is itself the one target.
  const isTarget = (context.targets ?? [context]).some(
    (own) => own.repoFullName === repoFullName && own.prNumber === prNumber && own.commentId === commentId,
  );
  // Two null comment ids match each other above, so a target that names no comment has to be
  // turned down here.
  if (isTarget && commentId !== null) return;
  throw new GithubRefusal(
    "resolution_not_allowed",
    "A review-feedback run can resolve only a review thread that triggered it.",
  );
}
