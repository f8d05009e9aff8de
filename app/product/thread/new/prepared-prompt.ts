import { nextTick, onScopeDispose, readonly, ref } from "vue";
import {
  type EarlierPrompt,
  type LoadAttachment,
  loadEarlierFiles,
  REUSE_FAILED,
  writeEarlierPrompt,
} from "../../conversation/composer/earlier-prompt.ts";
import { remapAttachmentMarkers } from "../../conversation/composer/input/prompt-files.ts";
import type { PromptInputContext } from "../../conversation/composer/input/prompt-input-context.ts";
import { escaped } from "../../conversation/composer/submit-path.ts";
import { failureMessage } from "../../shell/base/status/failure-message.ts";

export type PreparedPrompt = EarlierPrompt & {
  /** It is sent as soon as it stands in the composer. */
  autoSubmit: boolean;
};

/** Hands a prompt from a thread's page to the new-thread page that opens next. */
export class PromptHandOver {
  #prepared: PreparedPrompt | null = null;

  /** Answers the handle with which it can be withdrawn. */
  begin(prompt: PreparedPrompt): PreparedPrompt {
    this.#prepared = prompt;
    return prompt;
  }

  cancel(handle: PreparedPrompt): void {
    if (this.#prepared === handle) this.#prepared = null;
  }

  take(): PreparedPrompt | null {
    const prepared = this.#prepared;
    this.#prepared = null;
    return prepared;
  }
}

/** The window's: the two pages are never there at the same time. */
export const promptHandOver = new PromptHandOver();

/** Writes the prompt that was prepared for this composer, and sends it as it is when that was asked for. */
export function usePreparedPromptReuse(
  composer: PromptInputContext,
  prepared: PreparedPrompt | null,
  loadAttachment: LoadAttachment,
  onError: (message: string) => void,
) {
  const preparing = ref(prepared !== null);
  const life = new AbortController();
  onScopeDispose(() => life.abort());

  async function write(earlier: PreparedPrompt): Promise<void> {
    // It can be read, and changed, while its files are on their way.
    composer.prefill(escaped(earlier.prompt));
    try {
      const files = await loadEarlierFiles(earlier, loadAttachment, life.signal);
      const changed = composer.isPrefilled() ? null : composer.textInput.value;
      writeEarlierPrompt({ ...composer, setTextInput: composer.prefill }, earlier.prompt, files);
      if (changed !== null) {
        const added = composer.files.value.slice(-files.length);
        composer.setTextInput(remapAttachmentMarkers(changed, files, added));
        return;
      }
    } catch (error) {
      if (life.signal.aborted) return;
      if (composer.isPrefilled()) composer.clearInput();
      onError(failureMessage(error, REUSE_FAILED));
      return;
    } finally {
      preparing.value = false;
    }
    await nextTick();
    if (earlier.autoSubmit && !life.signal.aborted) await composer.submitForm();
  }
  if (prepared) void write(prepared);

  return { preparing: readonly(preparing) };
}
