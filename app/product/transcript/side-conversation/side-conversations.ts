/*
 * Runs the conversations that stand beside a thread. A selection holds the root run of the open
 * conversation and its tip, and the turns to draw are computed from the thread's runs and that
 * root. Questions pass through one queue; when the id of the answering run comes back, the
 * selection moves on to it, provided that it still holds. A conversation also opens through the
 * route's query, a window event or the `/btw` command. Components beneath reach the same queue
 * through a provided channel.
 */
import { useEventListener } from "@vueuse/core";
import { computed, type InjectionKey, provide, type Ref, watch } from "vue";
import { useRoute } from "vue-router";
import type { TranscriptState } from "#shared/events/transcript-state.ts";
import { threadLinkText } from "#shared/links/thread-link.ts";
import type { ConversationRun } from "#shared/product/conversation.ts";
import type { ModelSelection } from "#shared/product/model-selection.ts";
import type { SubmittedPrompt } from "../../conversation/composer/submit-path.ts";
import type { SubmitInterceptor } from "../../conversation/submit/followup-submission.ts";
import type { PostedComment } from "../../shell/services/comments/comment-service.ts";
import type { ComposerPrompt } from "../../shell/services/conversation/run-intent.ts";
import { type ContextPrompt, type ContextualService, useContextPrompts } from "./context-prompts.ts";
import { useSideModels } from "./side-models.ts";
import { isSideRoot, type SideTurn, sideConversation, sideQuestions } from "./side-questions.ts";
import { createSideSelection } from "./side-selection.ts";

/** What a tool beside the talk can ask about, without a word of its own to the thread. */
export type ContextPromptChannel = {
  busy: Readonly<Ref<boolean>>;
  askState: Readonly<Ref<TranscriptState | null>>;
  askStatus: Readonly<Ref<ConversationRun["status"] | null>>;
  cancelling: Readonly<Ref<boolean>>;
  /**
   * Gives the id of the answering run, or null when the prompt went into the thread itself or
   * failed; on failure `onError` gets the message first.
   */
  submit(request: ContextPrompt, onError?: (message: string) => void): Promise<string | null>;
  reset(): void;
  /**
   * Takes no id: it cancels the run that `askState` and `askStatus` are about.
   */
  cancel(): Promise<void>;
  commentSaved(posted: PostedComment): void;
};
export const contextPromptKey: InjectionKey<ContextPromptChannel> = Symbol("tarn.context-prompt");

type SideConversationsOptions = {
  threadId: string;
  service: ContextualService | undefined;
  /** All runs of the thread. */
  runs: Readonly<Ref<readonly ConversationRun[]>>;
  stateFor(runId: string): TranscriptState | undefined;
  /** Reads the transcripts of runs that have ended. */
  loadTranscripts(runIds: readonly string[]): void;
  modelSelection(): ModelSelection;
  submitFollowup(prompt: ComposerPrompt): Promise<boolean>;
  refreshThread(): Promise<unknown>;
  /** Window events are for this page. */
  paneActive: Readonly<Ref<boolean>>;
  commentSaved(posted: PostedComment): void;
};

export type SideConversations = ReturnType<typeof useSideConversations>;

/** What the person asks by the way, beside the talk of a thread. Its page draws `side-conversation-dialog.vue` with this. */
export function useSideConversations(options: SideConversationsOptions) {
  const { threadId, runs, stateFor } = options;
  const selection = createSideSelection();
  const { open, rootRunId, tipRunId, error } = selection;
  // Shared by the dialog and the provided channel, so a question from either waits for the
  // other's, and `busy` is true for both.
  const prompts = useContextPrompts(options);

  const turns = computed((): SideTurn[] =>
    sideConversation(runs.value, rootRunId.value).map((run) => ({ run, state: stateFor(run.id) })),
  );
  const modelSelection = useSideModels(selection, options.modelSelection, () => turns.value);

  function openConversation(runId: string | null): void {
    selection.select(runId);
    open.value = true;
  }

  // `followed` is the run that this question continues; without it a new conversation begins.
  async function ask(prompt: ComposerPrompt, model: ModelSelection, followed?: string): Promise<string | null> {
    // A new conversation has no root until its run exists, so null is selected meanwhile and
    // `openConversation` sets the root afterwards.
    const root = followed ? rootRunId.value : null;
    const token = selection.select(root);
    return prompts
      .submit(
        {
          action: "ask",
          prompt: prompt.text,
          attachments: prompt.attachments,
          runSettings: prompt.runSettings,
          modelSelection: model,
          ...(followed && { contextualFollowupOfRunId: followed }),
        },
        (message) => {
          // The person may have moved to another conversation while this one waited in the queue;
          // its error must not show up there.
          if (selection.isCurrent(token, root)) error.value = message;
        },
      )
      .then((runId) => {
        // The caller gets the id in any case; only the dialog is left as it is when the selection
        // has changed.
        if (!runId || !selection.isSelected(token, root)) return runId;
        // A follow-up keeps the root and moves the tip, so the next one can continue from it
        // before the thread's runs include it.
        if (followed) tipRunId.value = runId;
        else openConversation(runId);
        return runId;
      });
  }

  // Side conversations stay out of the thread's history, and so do their transcripts.
  const wanted = computed(() =>
    [prompts.askedRunId.value, tipRunId.value, ...turns.value.map(({ run }) => run.id)].filter((id) => id !== null),
  );
  watch(
    () => {
      // Joined into a string because a watcher compares strings by value: a refresh of the runs
      // that leaves the same ones missing does not load them again. An array would be new each
      // time.
      const ended = runs.value.filter(({ id, endedAt }) => endedAt && wanted.value.includes(id) && !stateFor(id));
      return ended.map(({ id }) => id).join(" ");
    },
    (missing) => {
      if (missing) options.loadTranscripts(missing.split(" "));
    },
    { immediate: true },
  );

  const route = useRoute();
  // The run id from the query that was opened last. The watcher below also fires when the runs
  // change, and without this a dialog that the person closed would open again with every refresh.
  let linked = "";
  watch(
    [() => route.query["btw"], runs],
    ([btw]) => {
      // The query can be there before the runs are. Until its run is listed nothing is remembered,
      // so a later change of the runs can still open it.
      const isThere = typeof btw === "string" && runs.value.some((run) => run.id === btw && isSideRoot(run));
      if (!isThere || btw === linked) return;
      linked = btw;
      openConversation(btw);
    },
    { immediate: true },
  );
  useEventListener(window as EventTarget, "tarn:open-contextual-conversation", (event: CustomEvent) => {
    const runId: unknown = event.detail?.runId;
    // The event reaches every listener on the window, so a page that is not active ignores it. The
    // id comes from outside and is checked to be a string.
    if (options.paneActive.value && typeof runId === "string") openConversation(runId);
  });

  // Undefined until the thread's runs include the question; `askStatus` then falls back on the
  // status given when it was taken. Follow-ups do not change `askedRunId`, so the channel stays
  // with the last question that began a conversation.
  const asked = computed(() => runs.value.find(({ id }) => id === prompts.askedRunId.value));
  provide(contextPromptKey, {
    busy: prompts.busy,
    askState: computed(() => (prompts.askedRunId.value && stateFor(prompts.askedRunId.value)) || null),
    askStatus: computed(() => asked.value?.status ?? prompts.askedStatus.value),
    cancelling: computed(() => prompts.cancellingRunIds.value.has(prompts.askedRunId.value ?? "")),
    submit: prompts.submit,
    reset: prompts.reset,
    cancel: () => prompts.cancel(prompts.askedRunId.value),
    commentSaved: options.commentSaved,
  });

  return {
    threadId,
    open,
    rootRunId,
    error,
    busy: prompts.busy,
    turns,
    modelSelection,
    /** The side conversations there are, for a list of them. */
    questions: computed(() => sideQuestions(runs.value)),
    /** The newest question is not among the thread's runs yet. */
    pending: computed(
      () =>
        rootRunId.value !== null &&
        (turns.value.length === 0 || (tipRunId.value !== null && tipRunId.value !== turns.value.at(-1)!.run.id)),
    ),
    link: computed(() => (rootRunId.value ? threadLinkText({ threadId, btw: rootRunId.value }) : null)),
    openConversation,
    /** Begins a conversation with a question. */
    ask: (prompt: ComposerPrompt) => ask(prompt, modelSelection.value),
    /** Asks on in the conversation that is open. */
    async followUp(prompt: ComposerPrompt): Promise<string | null> {
      // The tip goes first, as the newest question may not be among the turns yet. With neither
      // there is nothing to continue, and nothing is sent.
      const followed = tipRunId.value ?? turns.value.at(-1)?.run.id;
      return followed ? ask(prompt, modelSelection.value, followed) : null;
    },
    isCancelling: (runId: string) => prompts.cancellingRunIds.value.has(runId),
    cancel: prompts.cancel,
    commentSaved: options.commentSaved,

    /** Takes `/btw`, which opens a new conversation when no question follows; any other prompt goes on to `next`. */
    followupHost:
      (next?: SubmitInterceptor): SubmitInterceptor =>
      async (prompt) => {
        // "/btw why?" yields "why?", and the `s` flag lets the question span several lines.
        // "/btwhy" does not match, since a space must follow the command.
        const command = /^\/btw(?:\s+(.+))?$/s.exec(prompt.text.trimEnd());
        if (!command) return (await next?.(prompt)) ?? { handled: false };
        const [, question] = command;
        if (question === undefined) {
          openConversation(null);
          return { handled: true, result: true };
        }
        // It comes from the thread's composer, and so does its model.
        const runId = await ask({ ...(prompt as SubmittedPrompt), text: question }, options.modelSelection());
        // Handled even if asking failed, so the question does not end up in the thread; the result
        // tells whether a run took it.
        return { handled: true, result: runId !== null };
      },
  };
}
