import { z } from "zod";

/** Stands in every comment that agents post in the person's name. GitHub does not show it. */
export const LOCAL_COMMENT_MARKER = "<!-- tarn-local -->";

/** A review thread by its first comment, or the pull request as a whole. */
export type ReviewTarget = { repoFullName: string; prNumber: number; commentId: number | null };

const commentId = z.number().nullable().catch(null);
const targetSchema = z.object({ repoFullName: z.string(), prNumber: z.number(), commentId });
const pullRequest = { repoFullName: z.string(), prNumber: z.number(), installationId: z.number() };

const reviewContextSchema = z
  .object({
    trigger: z.enum(["review_feedback", "pr_comment_command"]),
    ...pullRequest,
    commentId,
    resolutionAllowed: z.boolean().catch(true),
    targets: z
      .array(targetSchema.nullable().catch(null))
      .transform((targets) => targets.filter((target) => target !== null))
      .optional()
      .catch(undefined),
  })
  .transform(({ targets, ...context }) => ({ ...context, ...(targets && { targets }) }));

/** What reviewers said that a run answers. */
export type GithubReviewRunContext = z.infer<typeof reviewContextSchema>;

/** Null for a run that answers no review. */
export function parseGithubReviewRunContext(stored: unknown): GithubReviewRunContext | null {
  return reviewContextSchema.safeParse(stored).data ?? null;
}
