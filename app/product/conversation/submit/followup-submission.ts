import { computed, onScopeDispose, type Ref, ref, shallowReadonly, shallowRef, watch } from "vue";
import type { OperationReply } from "#ipc/operations.ts";
import type { ConversationRun, QueueIntent } from "#shared/product/conversation.ts";
import type { ModelSelection } from "#shared/product/model-selection.ts";
import type { PromptAttachment } from "#shared/product/prompt-attachments.ts";
import { OperationFailure } from "../../shell/base/call-operation.ts";
import type { ConversationClient } from "../../shell/services/conversation/conversation-client.ts";
import type { ComposerPrompt } from "../../shell/services/conversation/run-intent.ts";
import type { RunRequest } from "../../shell/services/conversation/submission.ts";
import { NOT_READY } from "../../shell/services/readiness/readiness-notices.ts";
import { nameInPrompt } from "../composer/input/prompt-files.ts";
import type { TranscriptScroll } from "../scroll/transcript-scroll.ts";
import { useNewTurnPlaces } from "./new-turn-places.ts";
import { canSteer, effectiveQueueIntent } from "./queue-intent.ts";

/** A prompt for a thread that exists. */
export type FollowupPrompt = ComposerPrompt & {
  /** What the person chose for it while the thread is at work. */
  queueIntent?: QueueIntent | undefined;
  /** It is meant for the question that the agent waits with. Its pictures follow behind. */
  isAnswer?: boolean | undefined;
};

/** A prompt that is on its way to the controller, or did not get there. */
export type PendingFollowup = {
  prompt: FollowupPrompt;
  modelSelection: ModelSelection;
  status: "sending" | "error";
  /** The run that it steers. */
  targetRunId: string | null;
  fromComposer: boolean;
  runId: string;
  threadId: string;
  /** The run that the controller answered with: from then on the prompt is accepted. */
  queryId: string | null;
  error: string | null;
};

type AcceptedRun = OperationReply<"runs.submit">;

/** May take a submission over, or create its run in another way. */
export type SubmitInterceptor = (
  prompt: FollowupPrompt,
) => Promise<
  { handled: true; result: boolean } | { handled: false; createRun?: (request: RunRequest) => Promise<AcceptedRun> }
>;

type FollowupSubmissionOptions = {
  conversation: Pick<ConversationClient, "threadId" | "runs">;
  /** Both are shared with the composer. */
  busy: Ref<boolean>;
  error: Ref<Error | null>;
  modelSelection: Readonly<Ref<ModelSelection>>;
  /** The thread works in the person's own folder. */
  inFolder?: Readonly<Ref<boolean>>;
  host?: SubmitInterceptor;
  /** True once the text is the answer to the question that the agent waits with, null at once when there is none. */
  answerPendingQuestion?(text: string): Promise<true> | null;
  canAddToCurrentWork: Readonly<Ref<boolean>>;
  /** Whether the model at work takes pictures. */
  seesPictures: Readonly<Ref<boolean>>;
  /** Where a prompt goes while a run works, unless the person says; null when none does. */
  usualIntent: Readonly<Ref<QueueIntent | null>>;
  activeRunId(): string | null;
  /** The newest run that no longer waits. */
  latestRunId: Readonly<Ref<string | null>>;
  /** A run of the thread as it was loaded last. */
  findRun(runId: string): Pick<ConversationRun, "status"> | undefined;
  scroll: TranscriptScroll;
  /** Fails when the thread could not be loaded. */
  refreshThread(): Promise<unknown>;
  /** `text` is what it would send now. */
  composer: { text(): string; submit(): Promise<unknown>; clear(): void };
};

/** Sends the person's prompts to a thread that exists. */
export function useFollowupSubmission(options: FollowupSubmissionOptions) {
  const { conversation, busy, error, modelSelection, refreshThread } = options;
  const { threadId } = conversation;
  const pendingFollowup = shallowRef<PendingFollowup | null>(null);
  const recapDismissedThreadId = ref<string | null>(null);
  const availability = conversation.runs.availability.submit(() => ({
    modelSelection: modelSelection.value,
    inFolder: options.inFolder?.value ?? false,
  }));
  const submitBlocked = computed(() => (availability.value.state === "unavailable" ? availability.value : null));

  watch(submitBlocked, () => {
    if (error.value?.message === NOT_READY) error.value = null;
  });

  /** Once the person writes something else in the composer, it stays out of what becomes of the prompt. */
  const isStillInComposer = ({ fromComposer, prompt, queryId }: PendingFollowup) =>
    fromComposer && queryId === null && options.composer.text() === prompt.text;

  // A prompt whose answer got lost may show up in the thread after all.
  watch(
    () => pendingFollowup.value?.status === "error" && options.findRun(pendingFollowup.value.runId) !== undefined,
    (hasArrived) => {
      if (!hasArrived) return;
      // Left there, it would be sent once more.
      if (isStillInComposer(pendingFollowup.value!)) options.composer.clear();
      pendingFollowup.value = null;
      error.value = null;
    },
  );

  let gone = false;
  onScopeDispose(() => {
    gone = true;
  });
  const places = useNewTurnPlaces(options);

  /** A prompt that `isRetry` was written before, and for something else than what the agent asks now. */
  async function submitFollowup(
    { isAnswer = false, ...prompt }: FollowupPrompt,
    fromComposer: boolean,
    isRetry = false,
  ): Promise<boolean> {
    if (busy.value) return false;
    const taken = await options.host?.(prompt);
    if (taken?.handled) return taken.result;
    if (submitBlocked.value) {
      busy.value = true;
      await conversation.runs.lookAgain();
      busy.value = false;
      if (submitBlocked.value) return refuse(new Error(NOT_READY));
    }
    const answered = !isAnswer || taken?.createRun || isRetry || retrying ? null : await offerAsAnswer(prompt);
    if (answered !== null) {
      // What did not get there as a prompt has arrived as the answer.
      if (answered && pendingFollowup.value?.prompt.text === prompt.text) pendingFollowup.value = null;
      return answered;
    }
    error.value = null;

    const failed = pendingFollowup.value;
    // The same request under the same id reaches the controller once, however often it is sent. Once that was accepted,
    // the same words ask for another run.
    const isAgain = failed?.queryId === null && isSameRequest(failed, { prompt, modelSelection: modelSelection.value });
    const again = isAgain ? failed : null;
    const queueIntent =
      again?.prompt.queueIntent ??
      effectiveQueueIntent(
        prompt.queueIntent ?? options.usualIntent.value ?? undefined,
        options.canAddToCurrentWork.value &&
          canSteer({
            text: prompt.text,
            mediaTypes: (prompt.attachments ?? []).map(({ mediaType }) => mediaType),
            seesPictures: options.seesPictures.value,
          }),
      );
    const steers = queueIntent === "current_work";
    const followup = {
      prompt: { ...prompt, queueIntent },
      modelSelection: modelSelection.value,
      status: "sending" as const,
      targetRunId: steers ? options.activeRunId() : null,
      fromComposer,
      threadId,
      queryId: null,
      error: null,
      runId: again?.runId ?? crypto.randomUUID(),
    };

    // The controller begins with it while the page makes room for it.
    const accepting = accept(
      { runId: followup.runId, prompt: followup.prompt, modelSelection: followup.modelSelection, queueIntent },
      taken?.createRun,
    );
    const place = places.makeRoom(steers);
    busy.value = true;
    recapDismissedThreadId.value = threadId;
    pendingFollowup.value = followup;
    let queryId: string | null = null;
    try {
      void place.sent();
      const run = await accepting;
      if (gone) return true;
      queryId = run.runId;
      pendingFollowup.value = { ...followup, queryId };
      const isQueued = run.status === "queued";
      place.accepted(queryId, isQueued);
      await refreshThread();
      if (gone) return true;
      pendingFollowup.value = null;
      await place.drawn(queryId, isQueued);
      return true;
    } catch (reason) {
      if (gone) return queryId !== null;
      refuse(reason);
      pendingFollowup.value = { ...followup, queryId, status: "error", error: error.value!.message };
      return queryId !== null;
    } finally {
      busy.value = false;
      place.settled();
    }
  }

  /** Creates the run. What came of a lost answer shows in the thread. */
  async function accept(
    request: RunRequest,
    createRun: (request: RunRequest) => Promise<AcceptedRun> = conversation.runs.submit,
  ): Promise<AcceptedRun> {
    try {
      return await createRun(request);
    } catch (reason) {
      if (!(reason instanceof OperationFailure) || reason.acceptance !== "unknown" || gone) throw reason;
      await refreshThread().catch(() => {});
      const run = options.findRun(request.runId);
      if (!run) throw reason;
      return { runId: request.runId, status: run.status === "queued" ? "queued" : "streaming" };
    }
  }

  /** Null when the prompt is no answer. */
  async function offerAsAnswer({ text, attachments = [] }: FollowupPrompt): Promise<boolean | null> {
    const answering = options.answerPendingQuestion?.(text);
    if (!answering) return null;
    busy.value = true;
    try {
      await answering;
    } catch (reason) {
      return refuse(reason);
    } finally {
      busy.value = false;
    }
    // An answer has words only. Should these fail, they stand in the thread, to be tried again.
    if (attachments.length > 0)
      await submitFollowup({ text: namesOf(attachments), attachments, queueIntent: "current_work" }, false);
    return true;
  }

  function refuse(reason: unknown): false {
    error.value = reason instanceof Error ? reason : new Error("Could not send this prompt.");
    return false;
  }

  let retrying = false;
  async function retryPendingFollowup(): Promise<void> {
    const failed = pendingFollowup.value;
    if (failed?.status !== "error") return;
    if (failed.queryId) {
      try {
        await refreshThread();
        pendingFollowup.value = null;
        error.value = null;
      } catch (reason) {
        refuse(reason);
      }
      return;
    }
    if (!isStillInComposer(failed)) {
      await submitFollowup(failed.prompt, false, true);
      return;
    }
    retrying = true;
    try {
      // The composer also clears what it has sent.
      await options.composer.submit();
    } finally {
      retrying = false;
    }
  }

  return {
    pendingFollowup: shallowReadonly(pendingFollowup),
    recapDismissedThreadId,
    /** Why no prompt can be sent now. */
    submitBlocked,
    submitFollowup,
    retryPendingFollowup,
    cancelSettlingFollowupScroll: places.stopHolding,
  };
}

function namesOf(attachments: readonly PromptAttachment[]): string {
  const files = attachments.map((file, index) => ({ ...file, id: String(index) }));
  return files.map((file) => nameInPrompt(file, files)).join(" ");
}

type Request = Pick<PendingFollowup, "prompt" | "modelSelection">;

/** Whether a prompt asks for what was sent before: the controller refuses a known run id under which it reads otherwise. */
function isSameRequest(sent: Request, next: Request): boolean {
  const { attachments = [], ...prompt } = sent.prompt;
  const { attachments: nextAttachments = [], ...rest } = next.prompt;
  const nextPrompt = { ...rest, queueIntent: rest.queueIntent ?? prompt.queueIntent };
  const isSame = (key: keyof typeof nextPrompt) => JSON.stringify(prompt[key]) === JSON.stringify(nextPrompt[key]);
  return (
    (["text", "runSettings", "promptOrigin", "queueIntent"] as const).every(isSame) &&
    JSON.stringify(sent.modelSelection) === JSON.stringify(next.modelSelection) &&
    attachments.length === nextAttachments.length &&
    attachments.every((file, index) => {
      const { url, filename, mediaType } = nextAttachments[index]!;
      return file.url === url && file.filename === filename && file.mediaType === mediaType;
    })
  );
}
