/*
 * Declares the tools for a thread's standing goal: reading it, marking progress, replacing its
 * criteria and shortening its objective. Reading comes first, as it gives the numbers and ids by
 * which the other tools name things. Reading changes "nothing"; the rest are marked "records".
 */
import { z } from "zod";
import { GOAL_CRITERIA_MAX_ITEMS, goalCriteriaInputSchema } from "#shared/goals/criteria.ts";
import { uuidSchema } from "#shared/ids.ts";
import type { ThreadTool } from "./tool.ts";

/**
 * `done` is required and works both ways: `false` takes an earlier mark back. Ordinals count from
 * 1.
 */
const progressSchema = z
  .object({
    id: z.string().trim().min(1).max(64).optional(),
    ordinal: z.int().min(1).max(GOAL_CRITERIA_MAX_ITEMS).optional().describe("The criterion's number in the list."),
    done: z.boolean(),
  })
  .refine(
    ({ id, ordinal }) => (id === undefined) !== (ordinal === undefined),
    "Name each criterion by exactly one of id or ordinal.",
  );

/**
 * At least one criterion is needed, so an empty report is refused.
 */
export const reportProgressBody = z.object({
  criteria: z.array(progressSchema).min(1).max(GOAL_CRITERIA_MAX_ITEMS),
});
export const setCriteriaBody = z.object({ criteria: goalCriteriaInputSchema });
/**
 * The only one of these inputs that names the goal by id; the others leave it to the thread.
 */
export const summarizeGoalBody = z.object({ goalId: uuidSchema, objective: z.string().trim().min(1).max(1_000) });

/**
 * Setting criteria discards reported and proven progress, so it is no way to correct a single
 * mark; `report_goal_progress` is.
 */
export const goalTools = {
  get_goal: {
    description: "Gives the thread's standing goal, its criteria with their numbers and ids, and how far each is.",
    input: z.object({}),
    route: "GET /api/thread-mcp/get-goal",
    changes: "nothing",
  },
  report_goal_progress: {
    description:
      "Marks criteria of the standing goal as done, or takes such a mark back. Name each criterion by its number or its exact id, not by both. This is your word and no proof: a check of its own follows once all are marked.",
    input: reportProgressBody,
    route: "POST /api/thread-mcp/report-goal-progress",
    changes: "records",
  },
  set_goal_criteria: {
    description:
      "Replaces the criteria of the standing goal with those that the person approved. Each is one outcome that evidence can prove. Everything reported and proven so far starts over.",
    input: setCriteriaBody,
    route: "POST /api/thread-mcp/set-goal-criteria",
    changes: "records",
  },
  summarize_goal: {
    description:
      "Gives the standing goal a short objective in place of a long request, a file name or a reference. Keep the person's scope and limits.",
    input: summarizeGoalBody,
    route: "POST /api/thread-mcp/summarize-goal",
    changes: "records",
  },
} satisfies Record<string, ThreadTool>;
