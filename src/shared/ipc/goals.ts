import { z } from "zod";
import { goalCheckKindSchema, goalCriteriaTextsSchema, goalKeptCriteriaSchema } from "#shared/goals/criteria.ts";
import { uuidSchema } from "#shared/ids.ts";
import { noReply, operation } from "./envelope.ts";
import { PROMPT_MAX } from "./runs.ts";

export const goalCriterionSchema = z.strictObject({
  id: uuidSchema,
  ordinal: z.int(),
  text: z.string(),
  checkKind: goalCheckKindSchema,
  status: z.enum(["unknown", "proven", "not_proven", "not_checkable"]),
  /** The agent reports it done; only `status` says whether that was proven. */
  agentDone: z.boolean(),
  evidence: z.string().nullable(),
});
export type GoalCriterion = z.infer<typeof goalCriterionSchema>;

/**
 * Why nothing works on a goal that is pursued: its agent asks the person something or waits until it wakes up, its next
 * turn lacks something, such as money, its last one failed or was stopped, or ended before criteria were agreed on.
 */
const goalStandstillSchema = z.enum(["asks", "waits", "not_ready", "failed", "stopped", "no_criteria", "other"]);
export type GoalStandstill = z.infer<typeof goalStandstillSchema>;

export const goalViewSchema = z.strictObject({
  id: uuidSchema,
  objective: z.string(),
  state: z.enum(["pursuing", "achieved", "unmet", "paused", "budget_limited"]),
  stopReason: z.string().nullable(),
  /** Null while something works on the goal, or it is not pursued. */
  standstill: goalStandstillSchema.nullable(),
  budgetUsd: z.number().nullable(),
  /** Dollars that the thread spent since the goal started; a progress-only read leaves it out. */
  spentUsd: z.number().optional(),
  maxTurns: z.int(),
  turnsUsed: z.int(),
  criteria: z.array(goalCriterionSchema),
});
export type GoalView = z.infer<typeof goalViewSchema>;

export const goalCommandReplySchema = z.strictObject({
  kind: z.enum(["set", "status", "pause", "resume", "clear", "error"]),
  message: z.string().nullable(),
  goal: goalViewSchema.nullable(),
});
export type GoalCommandReply = z.infer<typeof goalCommandReplySchema>;

export const goals = {
  "goals.get": operation(
    z.strictObject({ threadId: uuidSchema, progressOnly: z.boolean().optional() }),
    z.strictObject({ goal: goalViewSchema.nullable() }),
  ),
  "goals.command": operation(
    z.strictObject({ threadId: uuidSchema, args: z.string().max(32_000) }),
    goalCommandReplySchema,
  ),
  "goals.approveCriteria": operation(
    z.strictObject({
      threadId: uuidSchema,
      goalId: uuidSchema,
      queryId: uuidSchema,
      token: z.string().min(1).max(256),
      criteria: goalCriteriaTextsSchema,
    }),
    z.strictObject({ answer: z.string() }),
  ),
  "goals.acceptCriterion": operation(
    z.strictObject({ threadId: uuidSchema, goalId: uuidSchema, criterionId: uuidSchema }),
    noReply,
  ),
  "goals.dismiss": operation(z.strictObject({ goalId: uuidSchema }), noReply),
  "goals.update": operation(
    z.strictObject({
      threadId: uuidSchema,
      goalId: uuidSchema,
      /** It comes out of a prompt, and may be as long. */
      objective: z.string().trim().min(1).max(PROMPT_MAX),
      criteria: goalKeptCriteriaSchema,
      maxTurns: z.int().min(1).max(250),
      budgetUsd: z.number().positive().max(10_000).nullable(),
    }),
    noReply,
  ),
};
