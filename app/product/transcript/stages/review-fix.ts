/*
 * Joins a review's findings with the fix recorded for it, and lets the person choose findings and
 * start a fix. Findings, fix and run are derived from the `review` ref and the page's runs, while
 * the ticks, the starting flag and the error are state of this composable. A finding is known by
 * its place in the list, which `left`, `isChosen` and `chosen` share and which the service is
 * given at the start.
 */
import { computed, type Ref, ref, shallowRef } from "vue";
import type { TranscriptState } from "#shared/events/transcript-state.ts";
import type { ConversationRun } from "#shared/product/conversation.ts";
import { isLive } from "#shared/product/run-status.ts";
import { failureMessage } from "../../shell/base/status/failure-message.ts";
import { useAppService } from "../../shell/services/host/app-service.ts";
import { useTranscriptPage } from "../provide-transcript.ts";
import { latestRunFor } from "./latest-run.ts";
import { findingsOf, fixOf, isLeft, leaveText } from "./review-outcome.ts";
import { artifactOf } from "./stage-status.ts";

type ReviewFixOptions = {
  review: Readonly<Ref<ConversationRun | undefined>>;
  stateFor(runId: string): TranscriptState | undefined;
};

/** What becomes of a review's findings: the agent is at them, or the person decides. */
export function useReviewFix({ review, stateFor }: ReviewFixOptions) {
  const page = useTranscriptPage();
  const service = useAppService("workspace.review");
  const runs = computed(() => page?.runs.value ?? []);
  const findings = computed(() => findingsOf(review.value));
  const fix = computed(() => fixOf(review.value));
  // Follows the recorded run to the one that replaced it or took its prompt in, so that a fix
  // begun again is not judged by its first, broken run.
  const run = computed(() => latestRunFor(runs.value, fix.value?.runId));
  const hasBroken = computed(() => run.value?.status === "error" || run.value?.status === "cancelled");
  const left = computed(() => {
    const { findings: given, runId } = fix.value ?? {};
    const isToldOf = (title: string) => runId !== undefined && isLeft(title, runs.value, stateFor(runId));
    // A fix given the places [0, 2] leaves finding 1. One without a list leaves none by place,
    // because the comparison is with `false` and not with undefined; then only the person's words
    // count.
    return findings.value.map(({ title }, at) => given?.includes(at) === false || isToldOf(title));
  });

  /** Why the person decides; null where a fix begins by itself, or has done its work. */
  const whyChosen = computed(() => {
    if (!page || !service || review.value?.status !== "done" || findings.value.length === 0) return null;
    // Has to come before the check of `fix`: a broken fix still has its record, and would
    // otherwise give null here.
    if (hasBroken.value) return "The fix ended before it was done.";
    if (fix.value) return null;
    const skipped = artifactOf(review.value, "code_review.fix_skipped");
    if (skipped?.["reason"] === "could_not_start") return "The fix could not start by itself.";
    if (skipped) return "This thread only answers or plans, so no fix started by itself.";
    return page.inFolder?.value ? "This thread works in your folder, so no fix started by itself." : null;
  });
  /** What they changed. Until then small things are left out, unless there is nothing else. */
  const ticked = shallowRef<ReadonlyMap<number, boolean>>(new Map());
  const isSmall = computed(() => findings.value.every(({ severity }) => severity === "minor"));
  // The person's tick wins, even when it is `false`. Without ticks, a major finding followed by
  // two minor ones gives [0], and three minor ones give [0, 1, 2].
  const isChosen = (at: number) => ticked.value.get(at) ?? (isSmall.value || findings.value[at]!.severity !== "minor");
  const chosen = computed(() => [...findings.value.keys()].filter(isChosen));
  const starting = ref(false);
  const error = ref<string | null>(null);

  return {
    findings,
    fix,
    run,
    isFixing: computed(() => run.value !== undefined && isLive(run.value.status)),
    /** By the places of the findings, whether the agent leaves them alone. */
    left,
    whyChosen,
    isChosen,
    chosen,
    choose(at: number, isWanted: boolean): void {
      // The ref is shallow and does not notice a change inside its map, so a changed copy is put
      // in its place.
      ticked.value = new Map(ticked.value).set(at, isWanted);
    },
    starting,
    error,
    async start(): Promise<void> {
      starting.value = true;
      error.value = null;
      try {
        // The places are read at the moment of the call. A failure does not reach the caller but
        // becomes the text in `error`, and `starting` is cleared after either outcome.
        await service!.fix(page!.threadId, review.value!.id, chosen.value);
      } catch (failure) {
        error.value = failureMessage(failure, "Could not start the fix.");
      }
      starting.value = false;
    },
    /** Lets the person say why. */
    leave: (title: string) => page!.write(`${leaveText(title)} `),
  };
}
