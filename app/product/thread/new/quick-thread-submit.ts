/*
 * Turns a prompt into a started thread and answers whether the composer may let go of it. In
 * front, the starter saves the prompt, sends the start and opens the thread; in the background,
 * the start is sent directly and awaited, without saving the prompt first. A background start that
 * fails on the network leaves its thread id in lostStart, and the next attempt takes it from
 * there, reusing it if project and prompt are the same.
 */
import { type Ref, readonly, ref } from "vue";
import { toast } from "#kit/toast.ts";
import { parseThreadRunSettings } from "#shared/product/run-settings.ts";
import { failureMessage } from "../../shell/base/status/failure-message.ts";
import type { ComposerPrompt } from "../../shell/services/conversation/run-intent.ts";
import type { ProductServices } from "../../shell/services/host/local-services.ts";
import { startRequest } from "../../shell/services/prompt-storage/submission-recovery.ts";
import type { ProjectOption } from "../../shell/services/threads/project-options.ts";
import { goalError } from "./goal-error.ts";
import type { NewThreadHost } from "./new-thread-host.ts";
import { type LostStart, takeLostThreadId } from "./new-thread-prompt.ts";
import type { NewThread, NewThreadStarter } from "./new-thread-starter.ts";

const MAX_LINE = 80;

type QuickThreadOptions = {
  starter: Pick<NewThreadStarter, "newThreadId" | "matchesSavedPrompt" | "save" | "openSaved">;
  threads: Pick<NewThreadHost["starts"], "start" | "findStart">;
  navigation: Pick<ProductServices["navigation"], "navigate">;
  project: () => Pick<ProjectOption, "id" | "label"> | null;
  /** What the page calls a project. */
  projectNoun: string;
  /** Why nothing can be started now. */
  blocked: () => string | null;
  choices: () => Pick<NewThread, "modelSelection" | "modeSetting" | "deliverySettings" | "folderSource">;
  /** Outlives this composer, as the prompt does. */
  lostStart: Ref<LostStart | null>;
  /** A thread was started in the background. */
  onStarted(): void;
  close(): void;
};

/** Starts threads from the small composer that lies over any page: in front, or in the background. */
export function useQuickThreadSubmit(options: QuickThreadOptions) {
  const { starter, threads, navigation, project, projectNoun, blocked, choices, lostStart, onStarted, close } = options;
  const submitting = ref(false);
  const error = ref<string | null>(null);

  /** False leaves the prompt in the composer. */
  async function submit(prompt: ComposerPrompt, { background = false } = {}): Promise<boolean> {
    // A second call during the first changes nothing, not even the error on show.
    if (submitting.value) return false;
    const chosen = project();
    // The first reason found wins, and null clears the message of an earlier attempt.
    error.value =
      blocked() ?? goalError(prompt.text) ?? (chosen ? null : `Choose a ${projectNoun.toLowerCase()} for this thread.`);
    if (!chosen || error.value) return false;

    submitting.value = true;
    try {
      // A saved match has had its start sent already, so it is only opened, even when the
      // background was asked for.
      const isSaved = starter.matchesSavedPrompt(prompt, chosen.id);
      if (background && !isSaved) await startBehind(prompt, chosen);
      else {
        if (!isSaved) {
          const threadId = takeLostThreadId(lostStart, chosen.id, prompt) ?? starter.newThreadId();
          await starter.save({ ...record(prompt, chosen.id), threadId }, true);
        }
        // Throws when the window stays where it was. The prompt then remains in the composer, and
        // sending it again comes back here without a new start.
        await starter.openSaved();
      }
      close();
      return true;
    } catch (reason) {
      error.value = failureMessage(reason, "Could not start the thread.");
      return false;
    } finally {
      submitting.value = false;
    }
  }

  function record({ text, attachments = [], runSettings }: ComposerPrompt, projectId: string) {
    const prompt = { text, attachments: [...attachments] };
    return {
      projectId,
      prompt,
      creationAttempted: false,
      runSettings: parseThreadRunSettings(runSettings),
      ...choices(),
    };
  }

  async function startBehind(
    prompt: ComposerPrompt,
    { id, label }: Pick<ProjectOption, "id" | "label">,
  ): Promise<void> {
    // Taking the id empties lostStart, so another network failure has to store it again below.
    const lostId = takeLostThreadId(lostStart, id, prompt);
    const threadId = lostId ?? starter.newThreadId();
    // The earlier start may have arrived, so it is looked up first. If it is not found, the start
    // is repeated under the same id.
    const found = lostId ? await threads.findStart(lostId) : null;
    const result = found?.ok ? found : await threads.start(startRequest({ ...record(prompt, id), threadId }));
    // Other errors are definite answers: the id is dropped and the next attempt gets a new one.
    if (!result.ok && result.error.kind === "network") lostStart.value = { projectId: id, prompt, threadId };
    if (!result.ok) throw new Error(result.error.message);
    onStarted();
    toast.success(`Thread started in ${label}`, {
      description: prompt.text.split("\n", 1)[0]!.slice(0, MAX_LINE),
      action: { label: "Open", onClick: () => void navigation.navigate({ kind: "thread", threadId }) },
    });
  }

  return { submit, submitting: readonly(submitting), error };
}
