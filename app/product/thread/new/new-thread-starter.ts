import { ref } from "vue";
import { parseThreadRunSettings } from "#shared/product/run-settings.ts";
import type { ComposerPrompt } from "../../shell/services/conversation/run-intent.ts";
import type { ProductServices } from "../../shell/services/host/local-services.ts";
import {
  type PromptRecords,
  recordKey,
  usePromptStorage,
  windowPromptRecords,
} from "../../shell/services/prompt-storage/prompt-storage.ts";
import type { SavedSubmission } from "../../shell/services/prompt-storage/saved-submission.ts";
import { startRequest } from "../../shell/services/prompt-storage/submission-recovery.ts";
import type { StartRequest, StartResult } from "../../shell/services/threads/thread-starts.ts";

type StarterOptions = {
  scopeKey: () => string | null;
  projects: Pick<ProductServices["threads"]["projects"], "options" | "refresh">;
  navigation: Pick<ProductServices["navigation"], "navigate">;
  start(request: StartRequest): Promise<StartResult>;
  records?: PromptRecords;
  database?: Parameters<typeof usePromptStorage>[0]["database"];
};

/** What a new thread begins with, but for its id. */
export type NewThread = Omit<SavedSubmission, "threadId" | "creationAttempted">;
export type NewThreadStarter = ReturnType<typeof createNewThreadStarter>;

/** Starts threads so that their first prompt is kept before anything is sent. The thread's page goes on from there. */
export function createNewThreadStarter({
  scopeKey,
  projects,
  navigation,
  start,
  records = windowPromptRecords,
  database,
}: StarterOptions) {
  /** The thread that was saved last and is not on screen yet. */
  const savedThreadId = ref<string | null>(null);
  const storage = usePromptStorage({ scopeKey, threadId: () => savedThreadId.value, records, database });

  const newThreadId = (): string => crypto.randomUUID();

  async function defaultProjectId(): Promise<string | null> {
    if (projects.options.value.length === 0) await projects.refresh();
    const all = projects.options.value;
    return (all.find(({ isDefault }) => isDefault) ?? all[0])?.id ?? null;
  }

  /** Keeps the submission. With `submitEarly` its start is on the way before the thread's page asks for it. */
  async function save(record: SavedSubmission, submitEarly = false): Promise<void> {
    const scope = scopeKey();
    const kept = submitEarly ? { ...record, creationAttempted: true } : record;
    await storage.begin(kept);
    if (scopeKey() !== scope) throw new Error("The account changed while saving the prompt.");
    savedThreadId.value = kept.threadId;
    if (submitEarly) records.starts.set(recordKey(scope, kept.threadId), start(startRequest(kept)));
  }

  /** Shows the thread; false when the window stayed where it was. */
  async function open(threadId: string): Promise<boolean> {
    const isOpen = await navigation.navigate({ kind: "thread", threadId });
    if (isOpen && savedThreadId.value === threadId) savedThreadId.value = null;
    return isOpen;
  }

  async function openSaved(): Promise<void> {
    const saved = storage.pending.value;
    if (!saved) throw new Error("The account changed before opening the thread.");
    if (!(await open(saved.threadId))) {
      throw new Error("Could not open the thread. Send the same prompt again to open it.");
    }
  }

  return {
    newThreadId,
    defaultProjectId,
    save,
    open,
    openSaved,

    /** Whether this very prompt is saved and waits to be shown: sent again, it must not start a second thread. */
    matchesSavedPrompt(prompt: ComposerPrompt, projectId: string | null) {
      const saved = storage.pending.value;
      return (
        saved !== null &&
        (!projectId || saved.projectId === projectId) &&
        isSamePrompt(saved.prompt, prompt) &&
        // They are saved with their defaults filled in.
        JSON.stringify(saved.runSettings) === JSON.stringify(parseThreadRunSettings(prompt.runSettings))
      );
    },

    /** Starts a thread, in the default project when none is given, and shows it; answers its id. */
    async start(thread: NewThread, threadId = newThreadId()): Promise<string> {
      const projectId = thread.projectId ?? (await defaultProjectId());
      await save({ ...thread, threadId, projectId, creationAttempted: false }, true);
      await openSaved();
      return threadId;
    },
  };
}

/** Whether two prompts have the same words and the same files. */
export function isSamePrompt(one: ComposerPrompt, other: ComposerPrompt): boolean {
  const content = ({ text, attachments = [] }: ComposerPrompt) => JSON.stringify([text, attachments]);
  return content(one) === content(other);
}
