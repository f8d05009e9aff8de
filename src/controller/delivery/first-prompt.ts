import { parseGoalSlashCommand } from "#lib/goals/slash-command.ts";
import type { Runs } from "../storage/runs/runs.ts";

/** What the thread was begun with. It names the thread's branches, commits and pull requests where nothing else does. */
export function firstPrompt(runs: Pick<Runs, "listForThread">, threadId: string): string {
  const prompt = runs.listForThread(threadId)[0]?.intent.prompt ?? "thread";
  return parseGoalSlashCommand(prompt)?.args ?? prompt;
}
