import type { GoalVerdict } from "#shared/goals/verdict.ts";

type Criterion = { id: string; status: GoalVerdict };

/** What becomes of a goal after a turn; when it goes on, with the criteria that the agent gets back. */
export type GoalTurnOutcome =
  | { kind: "scope_changed" }
  | { kind: "achieved" }
  | { kind: "awaiting_review" }
  /** No check came to a verdict, which more work can't mend. */
  | { kind: "unchecked" }
  | { kind: "pursue"; reopened: string[] };

/** Only a final check, one of all criteria, can end a goal. */
export function goalTurnOutcome(
  before: readonly Criterion[],
  after: readonly Criterion[],
  isFinal: boolean,
): GoalTurnOutcome {
  if (after.length !== before.length || after.some(({ id }, index) => id !== before[index]!.id))
    return { kind: "scope_changed" };
  if (!isFinal) return { kind: "pursue", reopened: [] };
  const unproven = after.filter(({ status }) => status !== "proven");
  if (unproven.length === 0) return { kind: "achieved" };
  if (unproven.every(({ status }) => status === "not_checkable")) return { kind: "awaiting_review" };
  if (after.every(({ status }) => status === "unknown")) return { kind: "unchecked" };
  return { kind: "pursue", reopened: unproven.map(({ id }) => id) };
}
