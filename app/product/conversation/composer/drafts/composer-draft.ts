import { type Ref, watch } from "vue";
import type { PromptInputContext } from "../input/prompt-input-context.ts";
import { draftRecords } from "./draft-records.ts";

type ComposerDraftOptions = {
  /** Whose window this is, once it is known. */
  scopeKey: Readonly<Ref<string | null>>;
  /** The place in which the composer stands, such as a thread. */
  slotKey: string;
};

/**
 * Keeps the text of a composer from its first letter until it is sent, so that it is there again in the next window
 * that shows the same place: after a restart, or when its tab moves there.
 */
export function useComposerDraft(composer: PromptInputContext, { scopeKey, slotKey }: ComposerDraftOptions): void {
  const { textInput, files, inFlightSubmitText } = composer;

  function keep(): void {
    const text = textInput.value;
    if (scopeKey.value === null || (text !== "" && text === inFlightSubmitText.value)) return;
    draftRecords.write(scopeKey.value, slotKey, { text, attachmentCount: files.value.length, editedAt: Date.now() });
  }
  watch(textInput, keep, { flush: "sync" });

  function restore(scope: string | null): void {
    if (scope === null) return;
    if (textInput.value.trim() !== "") return keep(); // the person was faster
    const draft = draftRecords.read(scope, slotKey);
    if (draft) composer.setTextInput(draft.text);
  }
  watch(scopeKey, restore, { immediate: true });
}
