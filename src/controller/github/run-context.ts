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

/** Where the GitHub account's own installation has a number in a run's context. There is none on a person's Mac. */
export const LOCAL_INSTALLATION_ID = 0;

const wakeSchema = z.object({
  /** Nothing but comments called for the run. */
  commentOnly: z.boolean().catch(true),
  headSha: z.string().nullable().catch(null),
  failingHeadSha: z.string().optional().catch(undefined),
  conflict: z.boolean().optional().catch(undefined),
  /** Checks that had failed have passed since the run was started. */
  passedSince: z.boolean().optional().catch(undefined),
});

/** Why a follow-up was started, by which it is decided whether the next one is. */
export type FollowUpWake = z.infer<typeof wakeSchema>;

const ciContextSchema = z.object({ trigger: z.literal("ci_failure"), ...pullRequest });
const followUpSchema = z.object({
  wake: wakeSchema.catch({ commentOnly: true, headSha: null }),
  /** How much was added to the run's prompt after it was queued. */
  digestCount: z.number().catch(0),
});

/** What happened on GitHub that a run answers. */
export type GithubBuiltinRunContext = GithubReviewRunContext | z.infer<typeof ciContextSchema>;
export type FollowUpContext = GithubBuiltinRunContext & z.infer<typeof followUpSchema>;

/** Null for a run that answers nothing on GitHub. */
export function parseGithubBuiltinRunContext(stored: unknown): GithubBuiltinRunContext | null {
  return parseGithubReviewRunContext(stored) ?? ciContextSchema.safeParse(stored).data ?? null;
}

/** The same with what later follow-ups go by. */
export function parseFollowUpContext(stored: unknown): FollowUpContext | null {
  const context = parseGithubBuiltinRunContext(stored);
  return context && { ...context, ...followUpSchema.parse(stored) };
}
