import type { ConversationRun } from "#shared/product/conversation.ts";

/** The run that does now what this one was for: the one that took its prompt in, or that was begun in its place. */
export function latestRunFor(
  runs: readonly ConversationRun[],
  id: string | null | undefined,
): ConversationRun | undefined {
  const run = runs.find((one) => one.id === id);
  if (!run) return undefined;
  const next = run.status === "merged" ? run.parentRunId : runs.findLast(({ replaces }) => replaces === id)?.id;
  return latestRunFor(runs, next) ?? run;
}
