import { computed, nextTick, onScopeDispose, readonly, ref, watch } from "vue";
import { toast } from "#kit/toast.ts";
import { failureMessage } from "../../base/status/failure-message.ts";
import type { StartRequest, StartResult } from "../threads/thread-starts.ts";
import { PromptStorageError } from "./prompt-database.ts";
import { type PromptRecords, recordKey, usePromptStorage, windowPromptRecords } from "./prompt-storage.ts";
import type { SavedSubmission } from "./saved-submission.ts";

/** How often a thread that is being prepared is read anew. */
const PREPARING_POLL = 500;

const INTERRUPTED =
  "Submission interrupted. Your prompt and attachments are saved below. Try again to start the thread.";
const BEGAN_OTHERWISE = "This thread began with an earlier version of your prompt. Send this one to go on with it.";
const UNREADABLE = "The saved submission could not be read. Reload to try restoring it again.";

type StartedThread = { runs: readonly StartedRun[] };
type StartedRun = {
  status: string;
  prompt: string;
  attachments: readonly { filename: string; byteSize: number }[];
};

type RecoveryOptions<Conversation extends StartedThread> = {
  threadId: () => string | null;
  scopeKey: () => string | null;
  records?: PromptRecords | undefined;
  storage?: ReturnType<typeof usePromptStorage> | undefined;
  /** Whether a submission may have been saved for the thread. */
  mayBeSaved?: ((threadId: string) => boolean) | undefined;
  threads: {
    start(request: StartRequest): Promise<StartResult>;
    findStart(threadId: string): Promise<StartResult>;
  };
  /** The current thread with its runs. */
  load(): Promise<Conversation>;
  showConversation(conversation: Conversation): unknown;
  host?: {
    /** Takes the start over, and answers whether it did. */
    materialize?(
      record: SavedSubmission,
      page: {
        save(record: SavedSubmission): Promise<void>;
        reveal(conversation: Conversation): Promise<void>;
        showError(message: string): void;
      },
    ): Promise<boolean>;
    /** The controller knew the thread already. */
    recovered?(record: SavedSubmission): void;
  };
};

/** Starts the new thread that the page shows from its saved submission, once, whatever comes between. */
export function useSubmissionRecovery<Conversation extends StartedThread>({
  threadId,
  scopeKey,
  records = windowPromptRecords,
  storage = usePromptStorage({ scopeKey, threadId, records }),
  mayBeSaved = () => true,
  threads,
  load,
  showConversation,
  host = {},
}: RecoveryOptions<Conversation>) {
  const restoring = ref(false);
  const starting = ref(false);
  const startError = ref<string | null>(null);
  const settling = ref(false);
  const isPending = computed(() => restoring.value || storage.pending.value !== null);
  let running: Promise<void> | null = null;
  let isGone = false;
  let poll: ReturnType<typeof setTimeout> | undefined;
  onScopeDispose(() => {
    isGone = true;
    clearTimeout(poll);
  });

  /** Whether the page still shows what it showed when this was called. */
  function follow(): () => boolean {
    const [scope, thread] = [scopeKey(), threadId()];
    return () => !isGone && scopeKey() === scope && threadId() === thread;
  }

  async function restore(): Promise<void> {
    const id = threadId();
    startError.value = null;
    if (!id || !scopeKey()) return;
    const isCurrent = follow();
    if (!storage.pending.value) {
      if (!mayBeSaved(id)) return;
      restoring.value = true;
      try {
        await storage.restore(id);
      } catch (error) {
        if (!isCurrent()) return;
        if (error instanceof PromptStorageError) toast.warning(error.message);
        else toast.error(UNREADABLE);
      } finally {
        if (isCurrent()) restoring.value = false;
      }
    }
    if (!isCurrent() || !storage.pending.value) return;
    if (records.starts.has(recordKey(scopeKey(), id))) await materialize(true);
    else requestAnimationFrame(() => isCurrent() && void materialize(true));
  }

  async function reveal(conversation: Conversation, isCurrent: () => boolean): Promise<void> {
    const id = threadId()!;
    settling.value = true;
    try {
      await showConversation(conversation);
      await storage.clear(id);
      await nextTick();
      await nextFrame();
      await nextFrame();
    } finally {
      settling.value = false;
    }
    if (isPreparing(conversation)) followPreparation(isCurrent);
  }

  function followPreparation(isCurrent: () => boolean): void {
    clearTimeout(poll);
    if (!isCurrent()) return;
    poll = setTimeout(async () => {
      const conversation = await load().catch(() => null);
      if (!conversation || !isCurrent()) return;
      await showConversation(conversation);
      if (isPreparing(conversation)) followPreparation(isCurrent);
    }, PREPARING_POLL);
  }

  /** Brings the thread to where the page can show it. Whatever fails, the submission stays saved. */
  function materialize(recovering = false): Promise<void> {
    running ??= materializeOnce(recovering).finally(() => {
      running = null;
    });
    return running;
  }

  async function materializeOnce(recovering: boolean): Promise<void> {
    const record = storage.pending.value;
    if (!record) return;
    const isCurrent = follow();
    starting.value = true;
    startError.value = null;
    try {
      const conversation = await startedConversation(record, recovering, isCurrent);
      if (!conversation || !isCurrent()) return;
      // A start whose answer was lost, and then the person changed the prompt: it is still to be sent.
      if (!conversation.runs.some((run) => isRunOf(run, record.prompt))) startError.value = BEGAN_OTHERWISE;
      await reveal(conversation, isCurrent);
    } catch (error) {
      if (isCurrent()) startError.value = failureMessage(error, "Could not start the thread.");
    } finally {
      starting.value = false;
    }
  }

  async function startedConversation(
    record: SavedSubmission,
    recovering: boolean,
    isCurrent: () => boolean,
  ): Promise<Conversation | null> {
    try {
      const isStarted = await start(record, recovering, isCurrent);
      return isStarted && isCurrent() ? await load() : null;
    } catch (error) {
      // The start may have arrived although its answer did not.
      const conversation = isCurrent() ? await load().catch(() => null) : null;
      if (conversation && conversation.runs.length > 0) return conversation;
      throw error;
    }
  }

  /** False when there is nothing left to do here. */
  async function start(record: SavedSubmission, recovering: boolean, isCurrent: () => boolean): Promise<boolean> {
    const key = recordKey(scopeKey(), record.threadId);
    if (!records.starts.has(key)) {
      if (recovering && record.creationAttempted) {
        const found = await threads.findStart(record.threadId);
        if (!found.ok) throw found.error.kind === "not-found" ? new Error(INTERRUPTED) : startFailure(found);
        host.recovered?.(record);
        return true;
      }
      const attempted = { ...record, creationAttempted: true };
      await storage.begin(attempted);
      if (!isCurrent()) return false;
      const page = {
        save: storage.begin,
        reveal: (conversation: Conversation) => reveal(conversation, isCurrent),
        showError(message: string) {
          startError.value = message;
        },
      };
      if (await host.materialize?.(attempted, page)) return false;
      records.starts.set(key, threads.start(startRequest(attempted)));
    }
    const result = await records.starts.get(key)!;
    records.starts.delete(key);
    if (!result.ok) throw startFailure(result);
    if (result.reconciled) host.recovered?.(record);
    return true;
  }

  watch([threadId, scopeKey], () => void restore(), { immediate: true });

  /** A start that failed while the controller was away may have arrived before it went. */
  async function findLostStart(): Promise<void> {
    await running;
    if (startError.value !== null && storage.pending.value?.creationAttempted) await materialize(true);
  }

  return {
    /** The submission that the page shows in place of a thread. */
    pendingNewThread: storage.pending,
    isPendingNewThread: isPending,
    /** The thread, once there is one. */
    materializedThreadId: computed(() => (isPending.value ? null : threadId())),
    startingNewThread: readonly(starting),
    newThreadStartError: readonly(startError),
    /** The thread has just come in place of its submission, and is still being drawn. */
    settlingNewThread: readonly(settling),
    materializePendingNewThread: materialize,
    /** To be called when the controller is back. */
    findLostStart,
  };
}

/** What the start of a thread asks for. */
export function startRequest(record: SavedSubmission): StartRequest {
  const { threadId, projectId, prompt, modelSelection, modeSetting } = record;
  const { runSettings, deliverySettings, folderSource, place } = record;
  return {
    threadId,
    projectId,
    prompt,
    modelSelection,
    modeSetting,
    ...(place && { place }),
    ...(runSettings && { runSettings }),
    ...(deliverySettings && { deliverySettings }),
    ...(folderSource && { folderSource }),
  };
}

/** Whether a run has this very prompt, as far as what is kept of its files tells. */
function isRunOf({ prompt, attachments: kept }: StartedRun, { text, attachments }: SavedSubmission["prompt"]): boolean {
  return (
    prompt.trim() === text.trim() &&
    kept.length === attachments.length &&
    attachments.every(({ filename, mediaType, byteSize }, place) => {
      const file = kept[place]!;
      // Folders before a name are not kept, and pictures may be kept smaller.
      return filename.trim().endsWith(file.filename) && (mediaType.startsWith("image/") || byteSize === file.byteSize);
    })
  );
}

function startFailure({ error }: Extract<StartResult, { ok: false }>): Error {
  return new Error(error.message, { cause: error.cause });
}

const isPreparing = ({ runs }: StartedThread) => runs.some(({ status }) => status === "preparing");

const nextFrame = () => new Promise((resolve) => requestAnimationFrame(resolve));
