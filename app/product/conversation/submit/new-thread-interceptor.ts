import type { Ref } from "vue";
import { parseThreadRunSettings } from "#shared/product/run-settings.ts";
import type { SavedSubmission } from "../../shell/services/prompt-storage/saved-submission.ts";
import type { FollowupPrompt, SubmitInterceptor } from "./followup-submission.ts";

type NewThreadInterceptorOptions = {
  /** The new thread on screen, until it exists. */
  pendingNewThread: Readonly<Ref<SavedSubmission | null>>;
  startingNewThread: Readonly<Ref<boolean>>;
  newThreadStartError: Readonly<Ref<string | null>>;
  save(submission: SavedSubmission): Promise<void>;
  /** What the person has chosen by now: another model may be the way out of a failed start. */
  choices(): Pick<SavedSubmission, "modelSelection" | "modeSetting">;
  /** Starts the thread; what hinders it becomes the start error. */
  materializePendingNewThread(): Promise<void>;
  /** Decides about prompts for a thread that exists. */
  next?: SubmitInterceptor;
};

/** While the page shows a thread that does not exist yet, a submission starts it. */
export function createNewThreadInterceptor(options: NewThreadInterceptorOptions): SubmitInterceptor {
  const { pendingNewThread, startingNewThread, newThreadStartError, save, next } = options;
  return async (prompt: FollowupPrompt) => {
    const pending = pendingNewThread.value;
    if (!pending) return (await next?.(prompt)) ?? { handled: false };
    if (startingNewThread.value) return { handled: true, result: false };
    const { text, attachments = [], runSettings } = prompt;
    await save({
      ...pending,
      ...options.choices(),
      prompt: { text, attachments: [...attachments] },
      // Absent, they are those with which the thread was to start.
      runSettings: runSettings === undefined ? pending.runSettings : parseThreadRunSettings(runSettings),
    });
    await options.materializePendingNewThread();
    return { handled: true, result: newThreadStartError.value === null };
  };
}
