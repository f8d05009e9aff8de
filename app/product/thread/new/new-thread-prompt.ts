import { defineStore } from "pinia";
import { markRaw, shallowRef } from "vue";
import { MAX_RUN_ATTACHMENT_BYTES, MAX_RUN_ATTACHMENTS } from "#shared/product/prompt-attachment-limits.ts";
import {
  createPromptInputContext,
  type PromptSubmission,
} from "../../conversation/composer/input/prompt-input-context.ts";

/** What the person has begun to write for a new thread. It is still there when they come back from another page. */
export const useNewThreadPrompt = defineStore("new-thread-prompt", () => {
  const error = shallowRef<string | null>(null);
  let submit: (submission: PromptSubmission) => unknown = () => false;

  const prompt = createPromptInputContext({
    maxFiles: MAX_RUN_ATTACHMENTS,
    maxFileSize: MAX_RUN_ATTACHMENT_BYTES,
    onSubmit: (submission) => submit(submission),
    onError({ message }) {
      error.value = message;
    },
  });
  return {
    prompt: markRaw(prompt),
    error,
    /** The page on screen takes the submissions. */
    onSubmit(handler: typeof submit): void {
      submit = handler;
    },
  };
});
