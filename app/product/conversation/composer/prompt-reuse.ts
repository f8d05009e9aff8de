import { computed, type InjectionKey, onScopeDispose, provide, type Ref, readonly, ref } from "vue";
import { toast } from "#kit/toast.ts";
import { failureMessage } from "../../shell/base/status/failure-message.ts";
import { type ComposerServices, provideComposerServices } from "../../shell/services/host/composer-services.ts";
import {
  type EarlierPrompt,
  type LoadAttachment,
  loadEarlierFiles,
  REUSE_FAILED,
  writeEarlierPrompt,
} from "./earlier-prompt.ts";
import type { PromptInputContext } from "./input/prompt-input-context.ts";

const LOAD_TIMEOUT = 30_000;

/** What a failed run's card offers to do about it. */
export type RunRecovery = {
  /** The composer takes prompts now. */
  ready: Readonly<Ref<boolean>>;
  retryingRunId: Readonly<Ref<string | null>>;
  /** Puts the run's prompt back into the composer and sends it. */
  retry(record: EarlierPrompt): Promise<void>;
  changeModel(): void;
};
export const runRecoveryKey: InjectionKey<RunRecovery> = Symbol("tarn.run-recovery");

type ReuseOptions = {
  composer: () => PromptInputContext | null;
  /** The composer takes nothing now. */
  disabled: () => boolean;
  focus(): void;
  loadAttachment: LoadAttachment;
  /** The words with which an earlier prompt goes again in its own thread. */
  wordsToRepeat(earlier: EarlierPrompt): string;
  /** Begins a new thread with the prompt. */
  startNewThread(record: EarlierPrompt): unknown;
  changeModel(): void;
  /** In milliseconds. */
  timeout?: number;
};

/** Loads earlier prompts of a thread back into its composer, to be changed or sent again. */
export function usePromptReuse(options: ReuseOptions) {
  const { composer, disabled, focus, loadAttachment, wordsToRepeat } = options;
  const { startNewThread, changeModel, timeout = LOAD_TIMEOUT } = options;
  const reusingPromptRunId = ref<string | null>(null);
  const retryingRunId = ref<string | null>(null);
  const ready = computed(() => composer() !== null && !disabled());
  let current = new AbortController();
  onScopeDispose(() => current.abort());

  const draftOf = ({ textInput, files }: PromptInputContext) => [textInput.value, ...files.value.map(({ id }) => id)];
  const isEmpty = ({ textInput, files }: PromptInputContext) => !textInput.value.trim() && files.value.length === 0;

  async function reusePrompt(
    record: EarlierPrompt,
    target: "current-thread" | "new-thread",
    { retry = false } = {},
  ): Promise<void> {
    if (disabled()) return;
    if (target === "new-thread") {
      await startNewThread(record);
      return;
    }
    const box = composer();
    if (!box) return;
    if (!isEmpty(box)) {
      toast.warning(`Clear the current draft before ${retry ? "retrying this prompt" : "using another prompt"}.`);
      return;
    }
    current.abort();
    const reuse = new AbortController();
    current = reuse;
    reusingPromptRunId.value = record.runId;
    retryingRunId.value = retry ? record.runId : null;
    const draft = draftOf(box).join("\n");
    const deadline = AbortSignal.timeout(timeout);
    try {
      const files = await loadEarlierFiles(record, loadAttachment, AbortSignal.any([reuse.signal, deadline]));
      if (draftOf(box).join("\n") !== draft) {
        toast.warning("The draft changed, so the earlier prompt was not loaded.");
        return;
      }
      writeEarlierPrompt(box, wordsToRepeat(record), files);
      if (retry) await box.submitForm();
      else toast.success("Prompt ready to use again.");
    } catch (error) {
      if (reuse.signal.aborted) return; // another prompt took its place, or the page is gone
      if (deadline.aborted) toast.error("Prompt attachments took too long to load.");
      else toast.error(failureMessage(error, REUSE_FAILED));
    } finally {
      if (current === reuse) {
        reusingPromptRunId.value = null;
        retryingRunId.value = null;
      }
    }
  }

  const recovery: RunRecovery = {
    ready,
    retryingRunId: readonly(retryingRunId),
    retry: (record) => reusePrompt(record, "current-thread", { retry: true }),
    changeModel,
  };
  provide(runRecoveryKey, recovery);

  /** Prepares a choice among candidates that the person then only has to send. */
  const candidates: ComposerServices = {
    ready,
    fill(text) {
      const box = composer();
      if (!box || !ready.value) return false;
      if (!isEmpty(box)) {
        toast.warning("Clear the current draft before preparing a candidate selection.");
        return false;
      }
      box.setTextInput(text);
      focus();
      return true;
    },
  };
  provideComposerServices(candidates);

  return { reusingPromptRunId: readonly(reusingPromptRunId), reusePrompt, recovery, candidates };
}
