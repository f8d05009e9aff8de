import { z } from "zod";

export const GOAL_CRITERIA_MAX_ITEMS = 12;
export const GOAL_CRITERION_MAX_CHARS = 2_000;

/** The sort of evidence that can prove a criterion. */
export const GoalCheckKind = z.enum(["test", "command", "http", "browser", "data", "artifact", "human"]);
export type GoalCheckKind = z.infer<typeof GoalCheckKind>;

/** The length counts with the white space at both ends, which is then trimmed. */
export const GoalCriterionText = z
  .string()
  .max(GOAL_CRITERION_MAX_CHARS)
  .regex(/\S/, "Criterion cannot be blank.")
  .trim();

/** Criteria that the person approves as plain texts; their check kinds are read from their words. */
export const GoalCriteriaTexts = z.array(GoalCriterionText).min(1).max(GOAL_CRITERIA_MAX_ITEMS);

/** Criteria as the person writes them: none yet, or each with its check kind. */
export const GoalDraftCriteriaInput = z
  .array(z.object({ text: GoalCriterionText, checkKind: GoalCheckKind }))
  .max(GOAL_CRITERIA_MAX_ITEMS);

/** Criteria that an agent proposes; a check kind that it leaves out is read from the words. */
export const GoalCriteriaInput = z
  .array(z.object({ text: GoalCriterionText, checkKind: GoalCheckKind.optional() }))
  .min(1)
  .max(GOAL_CRITERIA_MAX_ITEMS);
