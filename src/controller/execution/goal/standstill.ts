/*
 * Names the reason why a pursued goal stands still, taking the first that fits: an open question
 * outranks a planned continuation, which outranks the way the latest run ended. A thread without
 * runs falls through to whether the goal has criteria.
 */
import type { GoalStandstill } from "#ipc/goals.ts";
import type { Controller } from "../../facade/controller.ts";
import type { Goal } from "../../storage/goals/goal.ts";

/** Why nothing works on a goal that is pursued; null while something does. */
export function standstillOf(
  { goals, runs, threads }: Pick<Controller, "goals" | "runs" | "threads">,
  { id, state, threadId }: Goal,
): GoalStandstill | null {
  if (state !== "pursuing") return null;
  const { goesOn, latestRun } = threads.row(threadId);
  if (latestRun?.pendingAsk) return "asks";
  if (goesOn) return goesOn === "later" ? "waits" : null;
  const latest = runs.listForThread(threadId).at(-1);
  if (latest?.status === "error") return "failed";
  if (latest?.status === "cancelled") return "stopped";
  return goals.criteria(id).length === 0 ? "no_criteria" : "other";
}
