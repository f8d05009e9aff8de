/*
 * Turns the free text of a goal command into one of three results: a goal to set, a bare
 * subcommand, or an error with a message for the person. parseGoalCommand looks for a subcommand
 * first, then lifts out the budget, and only then splits the rest into objective and criteria. The
 * flag may therefore stand anywhere, even inside a criterion, without ending up in its text.
 */
import type { z } from "zod";
import {
  GOAL_CRITERIA_MAX_ITEMS,
  GOAL_CRITERION_MAX_CHARS,
  goalDraftCriteriaInputSchema,
} from "#shared/goals/criteria.ts";
import { classifyCheckKind } from "./check-kind.ts";

export type GoalDraftCriteria = z.infer<typeof goalDraftCriteriaInputSchema>;

/** What the text after `/goal` asks for. */
export type GoalCommand =
  | { kind: "set"; objective: string; criteria: GoalDraftCriteria; budgetUsd: number | null }
  | { kind: "status" | "pause" | "resume" | "clear" }
  | { kind: "error"; message: string };

export const GOAL_USAGE =
  "Give the goal an objective: `/goal <what you want done>`. Criteria are optional — add a `Done when:` line with " +
  "`- ` bullets if you already know them, or agree on them with the agent in the thread. Also: " +
  "`/goal status | pause | resume | clear`.";

const SUBCOMMANDS = ["status", "pause", "resume", "clear"] as const;

const BUDGET_USAGE = "Write the budget in dollars, such as `--budget 5` or `--budget $12.50`.";
/**
 * Commas count only before groups of three digits. The lookahead forbids stopping midway: in 2,50
 * the 2 is followed by a comma and a digit, so nothing matches, instead of a budget of 2.
 */
const BUDGET_FLAG_RE = /--budget(?:\s+|=)\$?(\d{1,3}(?:,\d{3})+(?:\.\d+)?|\d+(?:\.\d+)?)(?!\w|[.,]\d)/i;
/** An amount that can't be read must not pass for none, or for its beginning: the person relies on their limit. */
const ANY_BUDGET_RE = /--budget(?:=|[\s:]+(?:usd|eur|\p{Sc})?\s*[^\s\w]*\d)/iu;

// Both read a trimmed line.
const CRITERIA_SECTION_RE = /^(?:done\s+when|(?:(?:acceptance|success)\s+)?criteria)\s*(?::\s*(.*))?$/is;
const BULLET_RE = /^(?:[-*]|\d+[.)])\s+(.*)$/s;

/** Reads the text after `/goal`. */
export function parseGoalCommand(rawArgs: string): GoalCommand {
  const args = rawArgs.trim();
  // Only the whole text counts: "pause now" sets a goal.
  const subcommand = SUBCOMMANDS.find((name) => name === args.toLowerCase());
  if (subcommand) return { kind: subcommand };

  const text = args.replace(BUDGET_FLAG_RE, "").trim();
  if (!text) return { kind: "error", message: GOAL_USAGE };
  const amount = BUDGET_FLAG_RE.exec(args)?.[1]?.replaceAll(",", "");
  // Asked only when no amount was read, so a second flag simply stays in the objective.
  if (amount === undefined && ANY_BUDGET_RE.test(args)) return { kind: "error", message: BUDGET_USAGE };
  const { objective, criteria } = splitCriteria(text);

  const checked = goalDraftCriteriaInputSchema.safeParse(
    criteria.map((criterion) => ({ text: criterion, checkKind: classifyCheckKind(criterion) })),
    { error: brokenLimit },
  );
  if (!checked.success) {
    const problem = checked.error.issues[0]?.message ?? "check the list and try again.";
    return { kind: "error", message: `Invalid success criteria: ${problem}` };
  }
  return { kind: "set", objective, criteria: checked.data, budgetUsd: amount === undefined ? null : Number(amount) };
}

/** Takes the list under the first criteria heading out of the text. What follows the list belongs to the objective. */
function splitCriteria(text: string): { objective: string; criteria: string[] } {
  const lines = text.split("\n");
  const headingAt = lines.findIndex((line) => CRITERIA_SECTION_RE.test(line.trim()));
  if (headingAt < 0) return { objective: text, criteria: [] };

  const inline = CRITERIA_SECTION_RE.exec(lines[headingAt]!.trim())?.[1];
  // Without the blank lines, a gap between two bullets does not end the list.
  const below = lines.slice(headingAt + 1).filter((line) => line.trim());
  const bullets = below.map((line) => BULLET_RE.exec(line.trim())?.[1]);
  // The first line without a bullet ends the list. It and what follows, later bullets included, go
  // back to the objective.
  const listEnd = bullets.indexOf(undefined);
  const listed = listEnd < 0 ? bullets.length : listEnd;
  // If only the heading and its list were written, the whole text serves as the objective. An
  // inline part that is empty or absent adds no criterion.
  return {
    objective: [...lines.slice(0, headingAt), ...below.slice(listed)].join("\n").trim() || text,
    criteria: [inline, ...bullets.slice(0, listed)].flatMap((criterion) => criterion || []),
  };
}

const brokenLimit: z.core.$ZodErrorMap = ({ code, path }) => {
  // Returning undefined leaves the wording to Zod. Below, a path leads to one criterion, and an
  // empty path means the list itself.
  if (code !== "too_big") return undefined;
  return path?.length
    ? `a criterion has at most ${GOAL_CRITERION_MAX_CHARS.toLocaleString("en")} characters.`
    : `a goal has at most ${GOAL_CRITERIA_MAX_ITEMS}.`;
};
