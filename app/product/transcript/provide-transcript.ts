import { computed, type InjectionKey, inject, provide, type Ref } from "vue";
import type { ConversationRun } from "#shared/product/conversation.ts";
import type { PromptInputContext } from "../conversation/composer/input/prompt-input-context.ts";
import { useAppService } from "../shell/services/host/app-service.ts";
import { type ThreadCollaboration, useThreadCollaboration } from "./collaboration/thread-collaboration.ts";
import { turnOfRun } from "./run-row-context.ts";
import { chatWidgetReplyKey, withReply } from "./widgets/widget-reply.ts";

/** What the pieces of a transcript do to the thread's page around them. */
export type TranscriptPage = {
  threadId: string;
  runs: Readonly<Ref<readonly ConversationRun[]>>;
  comments: ThreadCollaboration;
  /** Opens what is folded around a part of a run. */
  unfold?: ((runId: string, partId: string) => void) | undefined;
  /** Puts words where the person is writing. */
  write(text: string): void;
  /** Puts a file there; false when it was not taken. */
  attach(file: File): boolean;
  /** Sends what the system itself had asked the thread for again. */
  repeat?: ((runId: string) => Promise<unknown>) | undefined;
  /** Shows what the latest run was given beside its prompt. */
  showContext?: (() => void) | undefined;
  /** Shows the apps and services that the thread's agents work with. */
  showEnvironment?: (() => void) | undefined;
  /** The thread works in the person's own folder. */
  inFolder?: Readonly<Ref<boolean>> | undefined;
  /** The pixels at the right of the transcript that the tools take. */
  coveredAtRight?: Readonly<Ref<number>> | undefined;
};
const transcriptPageKey: InjectionKey<TranscriptPage> = Symbol("tarn.transcript-page");

/** Null where a transcript is shown without the page of its thread. */
export const useTranscriptPage = (): TranscriptPage | null => inject(transcriptPageKey, null);

type TranscriptPageOptions = {
  threadId: string;
  /** Another one whenever the thread was loaded anew. */
  conversation: Readonly<Ref<{ runs: readonly ConversationRun[] } | null>>;
  visible: Readonly<Ref<boolean>>;
  composer(): { prompt: PromptInputContext; focus(): void } | null;
} & Pick<TranscriptPage, "repeat" | "unfold" | "showContext" | "showEnvironment" | "inFolder" | "coveredAtRight">;

/** Gives the transcripts beneath a thread's page its comments and its composer. */
export function provideTranscriptPage(options: TranscriptPageOptions): TranscriptPage {
  const { threadId, conversation, visible, composer, ...beside } = options;
  const runs = computed(() => conversation.value?.runs ?? []);
  const comments = useThreadCollaboration({
    threadId: () => threadId,
    service: useAppService("transcript.collaboration"),
    turnOf: (runId) => turnOfRun(runs.value, runId),
    version: () => conversation.value,
    active: () => visible.value,
  });
  function write(text: string): void {
    const writing = composer();
    writing?.prompt.insertText(text);
    writing?.focus();
  }
  function attach(file: File): boolean {
    const writing = composer();
    if (!writing || writing.prompt.addFiles([file]).length === 0) return false;
    writing.focus();
    return true;
  }
  const page = { threadId, runs, comments, write, attach, ...beside };
  provide(transcriptPageKey, page);
  provide(chatWidgetReplyKey, (text) => {
    const { textInput, setTextInput } = composer()!.prompt;
    setTextInput(withReply(textInput.value, text));
    composer()!.focus();
  });
  return page;
}
