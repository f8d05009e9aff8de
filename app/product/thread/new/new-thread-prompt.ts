import { defineStore } from "pinia";
import { markRaw, type Ref, ref, shallowRef } from "vue";
import { MAX_RUN_ATTACHMENT_BYTES, MAX_RUN_ATTACHMENTS } from "#shared/product/prompt-attachment-limits.ts";
import {
  createPromptInputContext,
  type PromptSubmission,
} from "../../conversation/composer/input/prompt-input-context.ts";

/** A thread whose start may have arrived although its answer did not. */
export type LostStart = { projectId: string; text: string; threadId: string };

/** The thread that the same prompt was to start before: sent again after that, it must not start a second one. */
export function takeLostThreadId(lostStart: Ref<LostStart | null>, projectId: string, { text }: { text: string }) {
  const lost = lostStart.value;
  lostStart.value = null;
  return lost?.projectId === projectId && lost.text === text ? lost.threadId : undefined;
}

/** A prompt for a new thread, and what keeps it from starting one. */
export function createNewThreadPrompt() {
  const error = ref<string | null>(null);
  const lostStart = shallowRef<LostStart | null>(null);
  let submit: (submission: PromptSubmission) => unknown = () => false;

  return {
    prompt: createPromptInputContext({
      maxFiles: MAX_RUN_ATTACHMENTS,
      maxFileSize: MAX_RUN_ATTACHMENT_BYTES,
      onSubmit: (submission) => submit(submission),
      onError({ message }) {
        error.value = message;
      },
    }),
    error,
    lostStart,
    /** The page on screen takes the submissions. */
    onSubmit(handler: typeof submit): void {
      submit = handler;
    },
  };
}

/** What the person has begun to write. It is still there when they come back from another page. */
export const useNewThreadDraft = defineStore("new-thread-draft", () => ({ draft: markRaw(createNewThreadPrompt()) }));
