import { type Ref, shallowRef } from "vue";
import { MAX_RUN_ATTACHMENT_BYTES, MAX_RUN_ATTACHMENTS } from "#shared/product/prompt-attachment-limits.ts";
import {
  createPromptInputContext,
  type PromptInputContext,
  type PromptSubmission,
} from "./input/prompt-input-context.ts";

type SubmitHandler = (submission: PromptSubmission) => unknown;

/** A prompt that outlives the composers in which it is written. */
export type PromptBox = {
  prompt: PromptInputContext;
  /** Why it was not sent, or not written as the person wanted. */
  error: Ref<Error | null>;
  /** The composer on screen takes the submissions. */
  onSubmit(handler: SubmitHandler): void;
};

export function createPromptBox(error: Ref<Error | null> = shallowRef(null)): PromptBox {
  let submit: SubmitHandler = () => false;
  return {
    error,
    prompt: createPromptInputContext({
      maxFiles: MAX_RUN_ATTACHMENTS,
      maxFileSize: MAX_RUN_ATTACHMENT_BYTES,
      onSubmit: (submission) => submit(submission),
      onError({ message }) {
        error.value = new Error(message);
      },
    }),
    onSubmit(handler) {
      submit = handler;
    },
  };
}
