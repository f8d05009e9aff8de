import { z } from "zod";

export const GOAL_CRITERIA_MAX_ITEMS = 12;
export const GOAL_CRITERION_MAX_CHARS = 2_000;
/** Of a criterion that Tarn gave a thread with its work. */
export const WORK_CRITERION_MAX_CHARS = 4_000;

/** The sort of evidence that can prove a criterion. */
export const goalCheckKindSchema = z.enum(["test", "command", "http", "browser", "data", "artifact", "human"]);
export type GoalCheckKind = z.infer<typeof goalCheckKindSchema>;

/** The length counts with the white space at both ends, which is then trimmed. */
const criterionText = (most: number) => z.string().max(most).regex(/\S/, "Criterion cannot be blank.").trim();
const goalCriterionTextSchema = criterionText(GOAL_CRITERION_MAX_CHARS);

/** Criteria that the person approves as plain texts; their check kinds are read from their words. */
export const goalCriteriaTextsSchema = z.array(goalCriterionTextSchema).min(1).max(GOAL_CRITERIA_MAX_ITEMS);

/** Criteria as the person writes them: none yet, or each with its check kind. */
export const goalDraftCriteriaInputSchema = z
  .array(z.object({ text: goalCriterionTextSchema, checkKind: goalCheckKindSchema }))
  .max(GOAL_CRITERIA_MAX_ITEMS);

/** The criteria of a goal that there is already, whoever wrote them. */
export const goalKeptCriteriaSchema = z
  .array(z.object({ text: criterionText(WORK_CRITERION_MAX_CHARS), checkKind: goalCheckKindSchema }))
  .min(1)
  .max(GOAL_CRITERIA_MAX_ITEMS);

/** Criteria that an agent proposes; a check kind that it leaves out is read from the words. */
export const goalCriteriaInputSchema = z
  .array(z.object({ text: goalCriterionTextSchema, checkKind: goalCheckKindSchema.optional() }))
  .min(1)
  .max(GOAL_CRITERIA_MAX_ITEMS);
