import type { ConversationRun } from "#shared/product/conversation.ts";
import type { ThreadSummary } from "../../../shell/base/thread-summary.ts";
import { nameInPrompt, ONLY_FILES } from "../input/prompt-files.ts";
import { escaped } from "../submit-path.ts";
import type { RecallEntry } from "./recall-navigator.ts";

export type RecalledRun = Pick<
  ConversationRun,
  "id" | "prompt" | "attachments" | "promptOrigin" | "parentRunId" | "status" | "botSlug" | "submittedAt"
>;

type SentFile = { id: string; filename: string; mediaType: string };

/** A sent prompt without its files, which don't come back with it. */
export function recallText(prompt: string, files: readonly SentFile[]): string {
  const text = files.reduce((rest, file) => rest.replaceAll(nameInPrompt(file, files), ""), prompt).trim();
  return text === ONLY_FILES ? "" : escaped(text);
}

/** What the person asked in a thread, newest first. */
export function recallFromRuns(runs: readonly RecalledRun[]): RecallEntry[] {
  const own = runs.filter(
    ({ promptOrigin, parentRunId, status, botSlug }) =>
      promptOrigin === "manual" && (parentRunId === null || status === "merged") && botSlug === null,
  );
  const entries = own
    .toSorted((one, other) => other.submittedAt.getTime() - one.submittedAt.getTime())
    .map(({ id, prompt, attachments }) => ({ id, text: recallText(prompt, attachments) }));
  return withoutRepeats(entries);
}

/** What the person asked last in each of their threads, newest first, and what each began with. */
export function recallFromThreads(threads: readonly ThreadSummary[]): RecallEntry[] {
  const own = threads.filter(({ parentThreadId, isLeadCycle }) => parentThreadId === null && !isLeadCycle);
  const entries = own
    .toSorted((one, other) => other.updatedAt.getTime() - one.updatedAt.getTime())
    .flatMap(({ id, latestHumanPrompt, firstPrompt }) =>
      latestHumanPrompt
        ? [
            { id: `${id}:latest`, text: latestHumanPrompt.trim() },
            { id: `${id}:first`, text: firstPrompt?.trim() ?? "" },
          ]
        : [],
    );
  return withoutRepeats(entries);
}

/** Of equal prompts the newest stands for all; a blank one is none. */
export function withoutRepeats<Entry extends RecallEntry>(entries: readonly Entry[]): Entry[] {
  const seen = new Set([""]);
  return entries.filter(({ text }) => !seen.has(text) && seen.add(text));
}
