/*
 * Joins what a thread's page does with its runs: it answers questions, sends prompts, and cancels
 * or stops work. State comes from the opened thread, and the parts built here share one error and
 * one way to refresh. Answers are set up before submission, which passes a message on to them when
 * it answers a pending question. What submission keeps as its pending follow-up then tells which
 * turn or steering to show until the thread has the run itself.
 */
import type { Ref } from "vue";
import { computed, ref, shallowRef, watch } from "vue";
import type { ThreadChoices } from "../conversation/composer/choices/thread-choices.ts";
import type { TranscriptScroll } from "../conversation/scroll/transcript-scroll.ts";
import { type SubmitInterceptor, useFollowupSubmission } from "../conversation/submit/followup-submission.ts";
import { createNewThreadInterceptor } from "../conversation/submit/new-thread-interceptor.ts";
import { pendingSteeringForRun } from "../conversation/submit/pending-steering.ts";
import { usualQueueIntent } from "../conversation/submit/queue-intent.ts";
import { useRunAnswers } from "../conversation/submit/run-answers.ts";
import { useRunCancel } from "../conversation/submit/run-cancel.ts";
import { onControllerBack } from "../shell/base/connection/controller-connection.ts";
import { useProductServices } from "../shell/services/host/product-services.ts";
import { usePromptStorage } from "../shell/services/prompt-storage/prompt-storage.ts";
import { repliesInForm } from "../transcript/question/replies-in-form.ts";
import type { OpenThread } from "./open-thread.ts";

/** What the page's composer does for the work on the thread. */
export type ThreadComposerHandle = {
  text(): string;
  submit(): Promise<unknown>;
  clear(): void;
};

type ThreadWorkOptions = {
  open: OpenThread;
  choices: ThreadChoices;
  scroll: TranscriptScroll;
  composer(): ThreadComposerHandle | null;
  paneActive: Readonly<Ref<boolean>>;
  page: Readonly<Ref<HTMLElement | null>>;
  /** The thread works in the person's own folder. */
  inFolder: Readonly<Ref<boolean>>;
  /** Takes what is written here but belongs beside the talk. */
  besides: SubmitInterceptor;
};

export type ThreadWork = ReturnType<typeof useThreadWork>;

/** What the person does to the work on a thread: prompts, answers, and stops. */
export function useThreadWork(options: ThreadWorkOptions) {
  const { open, choices, scroll, composer, paneActive, page, inFolder, besides } = options;
  const { client, chat, thread, runs, latestRun, latestRunId, activeRunId, streamingRunIds, queuedRuns } = open;
  const { identity, models } = useProductServices();
  // One error for the whole page: cancelling and submission are both given this ref, and a failed
  // start of a new thread is written to it below, so the latest failure replaces the one before.
  const error = shallowRef<Error | null>(null);
  const busy = ref(false);

  async function refreshThread(): Promise<void> {
    await thread.refresh();
    // The refresh leaves its failure in these refs, so it is thrown here for callers that await
    // the refresh. A failure of the thread itself goes before one that only made the shown data
    // stale.
    const failure = thread.error.value ?? thread.refreshState.staleError.value;
    if (failure) throw failure;
  }
  const findRun = (runId: string) => runs.value.find(({ id }) => id === runId);

  const answers = useRunAnswers({
    conversation: client,
    chat,
    latestRunId,
    repliesTo: repliesInForm,
    restreamRun: open.restreamRun,
  });
  const cancel = useRunCancel({
    conversation: client,
    chat,
    latestRun,
    streamingRunIds,
    error,
    paneActive,
    page,
    refreshThread,
  });
  // Undefined both when nothing is at work and when the active id has no run in the list yet, so
  // what builds on it must allow for an active id without a run.
  const working = computed(() => (activeRunId.value === null ? undefined : findRun(activeRunId.value)));
  const usualIntent = computed(() =>
    working.value ? usualQueueIntent(working.value, choices.selection.value, choices.mode.value) : null,
  );
  // Only a plain false counts as not seeing pictures. With no working run, or a model that is not
  // resolved, the answer is true.
  const seesPictures = computed(() => models.resolve(working.value?.engineId ?? "").value?.vision !== false);
  const submission = useFollowupSubmission({
    conversation: client,
    busy,
    error,
    modelSelection: choices.selection,
    inFolder,
    host: createNewThreadInterceptor({
      ...open.start,
      // Read when it is called, so that a new thread gets the choices as they stand then and not
      // those from the setup of the page.
      choices: () => ({ modelSelection: choices.selection.value, modeSetting: choices.mode.value }),
      save: usePromptStorage({ scopeKey: () => identity.scopeKey.value }).begin,
      next: besides,
    }),
    answerPendingQuestion: answers.answerQuestionWithMessage,
    canAddToCurrentWork: computed(() => activeRunId.value !== null),
    usualIntent,
    seesPictures,
    activeRunId: () => activeRunId.value,
    latestRunId,
    findRun,
    scroll,
    refreshThread,
    composer: {
      // The composer is looked up at each call because it can be null. Its text is then empty, and
      // submitting or clearing does nothing.
      text: () => composer()?.text() ?? "",
      submit: async () => composer()?.submit(),
      clear: () => composer()?.clear(),
    },
  });
  const { pendingFollowup } = submission;
  // What was refused for want of the controller can be sent now.
  onControllerBack(() => {
    // The messages are compared so that only the error of the pending follow-up goes away. Another
    // failure that has come since stays in view.
    if (error.value && error.value.message === pendingFollowup.value?.error) error.value = null;
  });

  const { newThreadStartError, pendingNewThread } = open.start;
  watch([newThreadStartError, pendingNewThread], ([reason, pending]) => {
    // While the thread does not exist, the reason stands in its place.
    if (reason && !pending) error.value = new Error(reason);
  });

  return {
    ...answers,
    ...cancel,
    ...submission,
    error,
    busy,
    refreshThread,
    usualIntent,
    seesPictures,
    /** The turn that a prompt begins until the thread has its run. One that steers a run stands with it while it works. */
    pendingTurn: computed(() => {
      const sent = pendingFollowup.value;
      // The null check matters: without it, a prompt that has no target would count as steering
      // whenever no run is active, since null equals null.
      const steers = sent !== null && sent.targetRunId !== null && sent.targetRunId === activeRunId.value;
      return sent && !steers && !findRun(sent.runId) ? sent : null;
    }),
    // Brings together the three places where a steering prompt can be: queued, already taken in by
    // the run, or just sent and still pending. A run without a transcript state counts as having
    // taken in none.
    steeringOf: (runId: string) =>
      pendingSteeringForRun({
        runId,
        activeRunId: activeRunId.value,
        queuedRuns: queuedRuns.value,
        injectedPrompts: open.stateFor(runId)?.injectedPrompts ?? [],
        cancellingRunIds: cancel.cancellingQueuedRunIds,
        followup: pendingFollowup.value,
      }),

    /** Something can be stopped: the run at work, or a first prompt that still waits. */
    stoppable: computed(() => activeRunId.value !== null || open.queuedThreadStartRun.value !== null),
    stopping: computed(
      () => cancel.cancelling.value || cancel.cancellingQueuedRunIds.has(open.queuedThreadStartRun.value?.id ?? ""),
    ),
    stop(): void {
      // The active run goes first. A first prompt that still waits is cancelled only when nothing
      // is at work, so one call stops one thing, and none when there is neither.
      const waiting = open.queuedThreadStartRun.value;
      if (activeRunId.value !== null) void cancel.cancelRun();
      else if (waiting) void cancel.cancelQueuedRun(waiting.id);
    },
  };
}
