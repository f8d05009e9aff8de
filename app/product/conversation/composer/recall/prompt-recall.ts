import { computed, shallowRef } from "vue";
import type { ThreadSummary } from "../../../shell/base/thread-summary.ts";
import { type RecalledRun, recallFromRuns, recallFromThreads, recallText, withoutRepeats } from "./recall-entries.ts";
import { createRecallNavigator, type RecallEntry } from "./recall-navigator.ts";

/** Where a composer finds earlier prompts: in its thread, or without one in the person's threads. */
export type RecallSource = { runs: readonly RecalledRun[] } | { threads: readonly ThreadSummary[] } | null;

type Submission = RecallEntry & {
  /** What the source had then: only a later entry of the same text is this one. */
  knownIds: ReadonlySet<string>;
};

const MAX_SUBMISSIONS = 20;

/** The prompts that one composer brings back with the arrows: those that the source tells of, and those just sent. */
export function usePromptRecall(source: () => RecallSource) {
  const submissions = shallowRef<readonly Submission[]>([]);
  let count = 0;

  const told = computed((): RecallEntry[] => {
    const current = source();
    if (!current) return [];
    return "runs" in current ? recallFromRuns(current.runs) : recallFromThreads(current.threads);
  });
  const entries = computed(() => {
    const hasArrived = ({ text, knownIds }: Submission) =>
      told.value.some((entry) => entry.text === text && !knownIds.has(entry.id));
    return withoutRepeats([...submissions.value.filter((submission) => !hasArrived(submission)), ...told.value]);
  });

  return {
    recall: createRecallNavigator(() => entries.value),
    available: computed(() => entries.value.length > 0),

    /** Notes a prompt that is being sent; answers its id, or null when there is nothing in it to bring back. */
    recordSubmission(prompt: string, files: Parameters<typeof recallText>[1]): string | null {
      const text = recallText(prompt, files);
      if (!text) return null;
      const id = `local:${++count}`;
      const knownIds = new Set(told.value.map((entry) => entry.id));
      submissions.value = [{ id, text, knownIds }, ...submissions.value].slice(0, MAX_SUBMISSIONS);
      return id;
    },
    /** It was not sent after all. */
    forgetSubmission(id: string | null): void {
      submissions.value = submissions.value.filter((submission) => submission.id !== id);
    },
  };
}
