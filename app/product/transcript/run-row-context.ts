import type { Ref } from "vue";
import type { TranscriptState } from "#shared/events/transcript-state.ts";
import type { ConversationRun } from "#shared/product/conversation.ts";
import type { SteeringItem } from "../conversation/submit/pending-steering.ts";
import type { TranscriptScroll } from "../conversation/transcript-scroll.ts";

/** What a run of the transcript knows of its thread. */
export type RunRowContext = {
  run: ConversationRun;
  stateFor(runId: string): TranscriptState | undefined;
  /** The transcript is on its way. */
  responseLoadingFor(runId: string): boolean;
  /** The turn that the page is about, which need not be the last one drawn. */
  isLatest: boolean;
  isLast: boolean;
  streaming: boolean;
  cancelling: boolean;
  canScrollToNextPrompt: boolean;
  promptAnchorId: string;
  promptPermalink: string;
  responseAnchorId: string;
  responsePermalink: string;
  pendingSteeringFor(runId: string): SteeringItem[];
  steeringAttachmentsFor(runId: string): ConversationRun["attachments"];
  authorName: string | null;
  authorAvatarUrl: string | null;
  scrollToFinalAnswer(): void;
  scrollToNextPrompt(): void;
  scrollToTop(): void;
  cancelPendingSteering(runId: string): Promise<void>;
  retryPendingSteering(): Promise<void>;
};

type RunRowOptions = Pick<
  RunRowContext,
  "stateFor" | "responseLoadingFor" | "pendingSteeringFor" | "cancelPendingSteering" | "retryPendingSteering"
> & {
  runs: Readonly<Ref<readonly ConversationRun[]>>;
  latestRunId: Readonly<Ref<string | null>>;
  streamingRunIds: Readonly<Ref<ReadonlySet<string>>>;
  /** The latest run is being cancelled. */
  cancelling: Readonly<Ref<boolean>>;
  renderedParentRunIds: Readonly<Ref<readonly string[]>>;
  permalink(anchor: string): string;
  viewerName: Readonly<Ref<string | null>>;
  scroll: Pick<TranscriptScroll, "detach" | "anchorTo" | "runElement">;
};

/** Gives each run of the transcript its context. */
export function runRowContexts(options: RunRowOptions): (run: ConversationRun) => RunRowContext {
  const { runs, latestRunId, streamingRunIds, cancelling, renderedParentRunIds, permalink, viewerName } = options;
  const { scroll, stateFor, responseLoadingFor, pendingSteeringFor, cancelPendingSteering, retryPendingSteering } =
    options;

  function show(element: HTMLElement | null | undefined): void {
    scroll.detach();
    if (element) scroll.anchorTo(element);
  }

  return (run) => {
    const drawn = renderedParentRunIds.value;
    const next = drawn[drawn.indexOf(run.id) + 1];
    const isLatest = run.id === latestRunId.value;
    const promptAnchorId = `prompt-${run.id}`;
    const responseAnchorId = `response-${run.id}`;
    return {
      run,
      stateFor,
      responseLoadingFor,
      isLatest,
      isLast: next === undefined,
      streaming: streamingRunIds.value.has(run.id),
      cancelling: isLatest && cancelling.value,
      canScrollToNextPrompt: next !== undefined,
      promptAnchorId,
      promptPermalink: permalink(promptAnchorId),
      responseAnchorId,
      responsePermalink: permalink(responseAnchorId),
      pendingSteeringFor,
      steeringAttachmentsFor: (runId) => runs.value.find(({ id }) => id === runId)?.attachments ?? [],
      authorName: run.author ? run.author.name : viewerName.value,
      authorAvatarUrl: run.author?.avatarUrl ?? null,
      scrollToFinalAnswer() {
        const answers = scroll.runElement(run.id)?.querySelectorAll<HTMLElement>('[data-chat-part-type="text"]');
        show(answers?.[answers.length - 1]);
      },
      scrollToNextPrompt: () => show(next === undefined ? null : scroll.runElement(next)),
      scrollToTop: () => show(scroll.runElement(run.id)),
      cancelPendingSteering,
      retryPendingSteering,
    };
  };
}
