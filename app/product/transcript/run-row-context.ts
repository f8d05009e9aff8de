import { computed, type InjectionKey, type Ref } from "vue";
import type { TranscriptState } from "#shared/events/transcript-state.ts";
import type { ConversationRun } from "#shared/product/conversation.ts";
import type { TranscriptScroll } from "../conversation/scroll/transcript-scroll.ts";
import type { SteeringItem } from "../conversation/submit/pending-steering.ts";

/** Where an earlier prompt is used again. */
export type PromptReuseTarget = "current-thread" | "new-thread" | "new-thread-archive";

/** What a run of the transcript knows of its thread. */
export type RunRowContext = {
  readonly run: ConversationRun;
  /** What worked for the run beside it, in its order. */
  readonly stages: readonly ConversationRun[];
  stateFor(runId: string): TranscriptState | undefined;
  /** The transcript is on its way. */
  responseLoadingFor(runId: string): boolean;
  /** Why the run stands still although it counts as working. */
  standstillOf?(runId: string): string | undefined;
  /** The turn that the page is about, which need not be the last one drawn. */
  readonly isLatest: boolean;
  readonly isLast: boolean;
  readonly streaming: boolean;
  readonly cancelling: boolean;
  readonly canScrollToNextPrompt: boolean;
  /** Whether something that happened then belongs to this turn: it came before the next one. */
  holds(at: Date): boolean;
  readonly promptAnchorId: string;
  readonly promptPermalink: string;
  readonly responseAnchorId: string;
  readonly responsePermalink: string;
  pendingSteeringFor(runId: string): readonly SteeringItem[];
  steeringAttachmentsFor(runId: string): ConversationRun["attachments"];
  readonly authorName: string | null;
  readonly authorAvatarUrl: string | null;
  readonly canReusePrompt: boolean;
  /** The thread can be put away for the one that goes on with its prompt. */
  readonly canArchive: boolean;
  readonly reusingPrompt: boolean;
  reusePrompt(target: PromptReuseTarget): void;
  scrollToFinalAnswer(): void;
  scrollToNextPrompt(): void;
  scrollToTop(): void;
  /** Opens a prompt that still waits, to be changed. */
  selectPendingSteering?(runId: string): void;
  cancelPendingSteering(runId: string): Promise<void>;
  retryPendingSteering(): Promise<void>;
};

/** The files of what a run was told while it worked, for whoever draws its words. */
export const steeringFilesKey: InjectionKey<RunRowContext["steeringAttachmentsFor"]> = Symbol("tarn.steering-files");

type PromptReuse = {
  reusingPromptRunId: Readonly<Ref<string | null>>;
  recovery: { ready: Readonly<Ref<boolean>> };
  reusePrompt(
    record: { runId: string } & Pick<ConversationRun, "prompt" | "attachments">,
    target: "current-thread" | "new-thread",
  ): Promise<void>;
};

type RunRowOptions = Pick<
  RunRowContext,
  | "stateFor"
  | "responseLoadingFor"
  | "standstillOf"
  | "pendingSteeringFor"
  | "selectPendingSteering"
  | "cancelPendingSteering"
  | "retryPendingSteering"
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
  /** Without it, earlier prompts are only read. */
  reuse?: PromptReuse;
  /** Puts the thread away, or null while it can't be. */
  archive?: Readonly<Ref<(() => unknown) | null>>;
};

/** The turn with which a run is drawn: a reviewer's, for one, stands with the turn that it worked for. */
export function turnOfRun(runs: readonly ConversationRun[], runId: string): string | undefined {
  const run = runs.find(({ id }) => id === runId);
  return run?.parentRunId ? turnOfRun(runs, run.parentRunId) : run?.id;
}

type StagesByTurn = ReadonlyMap<string, readonly ConversationRun[]>;

/** By the id of the turn for which they work; one may work for another of them. */
export function stagesByTurn(runs: readonly ConversationRun[]): StagesByTurn {
  const byId = new Map(runs.map((run) => [run.id, run]));
  const turnOf = (run: ConversationRun): string => {
    const parent = run.parentRunId === null ? undefined : byId.get(run.parentRunId);
    return parent?.botSlug && parent.parentRunId ? turnOf(parent) : (parent ?? run).id;
  };
  const stages = runs.filter(({ parentRunId, botSlug }) => parentRunId !== null && botSlug !== null);
  return Map.groupBy(
    stages.toSorted((a, b) => a.submittedAt.getTime() - b.submittedAt.getTime()),
    turnOf,
  );
}

/**
 * Gives each run of the transcript its context. A run keeps the one that it has, and reads from it what changes: so it is
 * drawn again for a reason of its own only.
 */
export function runRowContexts(options: RunRowOptions): (run: ConversationRun) => RunRowContext {
  const {
    runs,
    latestRunId,
    streamingRunIds,
    cancelling,
    renderedParentRunIds,
    permalink,
    viewerName,
    reuse,
    archive,
  } = options;
  const { scroll, stateFor, responseLoadingFor, standstillOf, pendingSteeringFor } = options;
  const { selectPendingSteering, cancelPendingSteering, retryPendingSteering } = options;
  const stages = computed((before: StagesByTurn = new Map()): StagesByTurn => {
    const now = stagesByTurn(runs.value);
    // Every run that is drawn looks at them, and looks again only when something has changed.
    const isSame = ([turn, list]: [string, readonly ConversationRun[]]) =>
      list.length === before.get(turn)?.length && list.every((stage, at) => stage === before.get(turn)![at]);
    return now.size === before.size && [...now].every(isSame) ? before : now;
  });
  const contexts = new WeakMap<ConversationRun, RunRowContext>();

  function show(element: HTMLElement | null | undefined): void {
    scroll.detach();
    if (element) scroll.anchorTo(element);
  }

  function contextOf(run: ConversationRun): RunRowContext {
    const nextRunId = () => {
      const drawn = renderedParentRunIds.value;
      return drawn[drawn.indexOf(run.id) + 1];
    };
    // Values of their own, so that a new turn draws only those runs again for which they change.
    const isLatest = computed(() => run.id === latestRunId.value);
    const isStreaming = computed(() => streamingRunIds.value.has(run.id));
    const isLast = computed(() => nextRunId() === undefined);
    const promptAnchorId = `prompt-${run.id}`;
    const responseAnchorId = `response-${run.id}`;
    return {
      run,
      get stages() {
        return stages.value.get(run.id) ?? [];
      },
      stateFor,
      responseLoadingFor,
      ...(standstillOf && { standstillOf }),
      get isLatest() {
        return isLatest.value;
      },
      get isLast() {
        return isLast.value;
      },
      get streaming() {
        return isStreaming.value;
      },
      get cancelling() {
        return isLatest.value && cancelling.value;
      },
      get canScrollToNextPrompt() {
        return !isLast.value;
      },
      holds(at) {
        const next = runs.value.find(({ id }) => id === nextRunId());
        return at >= run.startedAt && !(next && at >= next.startedAt);
      },
      promptAnchorId,
      promptPermalink: permalink(promptAnchorId),
      responseAnchorId,
      responsePermalink: permalink(responseAnchorId),
      pendingSteeringFor,
      steeringAttachmentsFor: (runId) => runs.value.find(({ id }) => id === runId)?.attachments ?? [],
      get authorName() {
        return run.author ? run.author.name : viewerName.value;
      },
      authorAvatarUrl: run.author?.avatarUrl ?? null,
      get canReusePrompt() {
        return reuse?.recovery.ready.value === true && reuse.reusingPromptRunId.value === null;
      },
      get reusingPrompt() {
        return reuse?.reusingPromptRunId.value === run.id;
      },
      get canArchive() {
        return Boolean(archive?.value);
      },
      async reusePrompt(target) {
        const { id: runId, prompt, attachments } = run;
        const earlier = { runId, prompt, attachments };
        await reuse?.reusePrompt(earlier, target === "current-thread" ? target : "new-thread");
        if (target === "new-thread-archive") archive?.value?.();
      },
      scrollToFinalAnswer() {
        const answers = scroll.runElement(run.id)?.querySelectorAll<HTMLElement>('[data-chat-part-type="text"]');
        show(answers?.[answers.length - 1]);
      },
      scrollToNextPrompt() {
        const next = nextRunId();
        show(next === undefined ? null : scroll.runElement(next));
      },
      scrollToTop: () => show(scroll.runElement(run.id)),
      ...(selectPendingSteering && { selectPendingSteering }),
      cancelPendingSteering,
      retryPendingSteering,
    };
  }

  return (run) => {
    const context = contexts.get(run) ?? contextOf(run);
    contexts.set(run, context);
    return context;
  };
}
