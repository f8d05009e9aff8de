import { type Ref, shallowRef, watch } from "vue";
import { MAX_RUN_ATTACHMENT_BYTES, MAX_RUN_ATTACHMENTS } from "#shared/product/prompt-attachment-limits.ts";
import { markersIn, withoutMarkers } from "./input/prompt-files.ts";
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
  /** Says what is wrong with what stands there, until the person changes it. Answers that it was not sent. */
  refuse(message: string): false;
  /** The composer on screen takes the submissions. */
  onSubmit(handler: SubmitHandler): void;
};

export function createPromptBox(error: Ref<Error | null> = shallowRef(null)): PromptBox {
  let submit: SubmitHandler = () => false;
  let refusal: Error | null = null;
  function refuse(message: string): false {
    refusal = new Error(message);
    error.value = refusal;
    return false;
  }
  const prompt = createPromptInputContext({
    maxFiles: MAX_RUN_ATTACHMENTS,
    maxFileSize: MAX_RUN_ATTACHMENT_BYTES,
    onSubmit: (submission) => submit(submission),
    onError({ code, message }) {
      if (code === "submit_error") error.value = new Error(message);
      else refuse(message);
    },
  });
  watch(prompt.textInput, (text, before) => {
    if (refusal && error.value === refusal && !hasOnlyMoreFiles(text, before)) error.value = null;
  });

  return {
    error,
    prompt,
    refuse,
    onSubmit(handler) {
      submit = handler;
    },
  };
}

/** The editor writes a chip for each file that was let in, with blanks around it. */
function hasOnlyMoreFiles(text: string, before: string): boolean {
  const words = (written: string) => withoutMarkers(written).replace(/\s/g, "");
  return markersIn(text).size > markersIn(before).size && words(text) === words(before);
}
