import type { ConversationRun } from "#shared/product/conversation.ts";
import type { ThreadSummary } from "../../../shell/base/thread-summary.ts";
import { ONLY_FILES, withoutFileNames } from "../input/prompt-files.ts";
import { escaped } from "../submit-path.ts";
import type { RecallEntry } from "./recall-navigator.ts";

export type RecalledRun = Pick<
  ConversationRun,
  "id" | "prompt" | "attachments" | "promptOrigin" | "parentRunId" | "status" | "botSlug" | "submittedAt"
>;

type SentFile = { id: string; filename: string; mediaType: string };

/** What names a file in a sent prompt. The name may have brackets of its own. */
const NAMED_FILE = /\[(?:Image|Text|File) \d+: (?:[^[\]\n]|\[[^[\]\n]*\])+\]/g;

/** A sent prompt without its files, which don't come back with it. */
export const recallText = (prompt: string, files: readonly SentFile[]): string =>
  ownWords(withoutFileNames(prompt, files));

function ownWords(sent: string): string {
  const text = sent.trim();
  return text === ONLY_FILES ? "" : escaped(text);
}

/** What the person said in a thread, newest first: prompts with a run of their own, and those that one took in. */
export function ownPrompts<Run extends Omit<RecalledRun, "attachments" | "prompt" | "id">>(
  runs: readonly Run[],
): Run[] {
  return runs
    .filter(
      ({ promptOrigin, parentRunId, status, botSlug }) =>
        promptOrigin === "manual" && (parentRunId === null || status === "merged") && botSlug === null,
    )
    .toSorted((one, other) => other.submittedAt.getTime() - one.submittedAt.getTime());
}

/** The same as texts to write again. */
export function recallFromRuns(runs: readonly RecalledRun[]): RecallEntry[] {
  const entries = ownPrompts(runs).map(({ id, prompt, attachments }) => ({
    id,
    text: recallText(prompt, attachments),
  }));
  return withoutRepeats(entries);
}

/** What the person asked last in each of their threads, newest first, and what each began with. */
export function recallFromThreads(threads: readonly ThreadSummary[]): RecallEntry[] {
  const own = threads.filter(({ parentThreadId, isLeadCycle }) => parentThreadId === null && !isLeadCycle);
  // A list of threads tells nothing of their files.
  const textOf = (prompt: string | null) => ownWords((prompt ?? "").replace(NAMED_FILE, ""));
  const entries = own
    .toSorted((one, other) => other.updatedAt.getTime() - one.updatedAt.getTime())
    .flatMap(({ id, latestHumanPrompt, firstPrompt }) =>
      latestHumanPrompt
        ? [
            { id: `${id}:latest`, text: textOf(latestHumanPrompt) },
            { id: `${id}:first`, text: textOf(firstPrompt) },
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
