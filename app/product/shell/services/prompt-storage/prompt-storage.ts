import { computed, shallowReactive } from "vue";
import type { StartResult } from "../threads/thread-starts.ts";
import { type PromptDatabase, promptDatabase } from "./prompt-database.ts";
import { type SavedSubmission, savedSubmissionSchema } from "./saved-submission.ts";

/** What a window knows of the new threads that it is starting, by scope and thread. */
export type PromptRecords = {
  saved: Map<string, SavedSubmission>;
  /** Starts that were sent and whose outcome no page has taken yet. */
  starts: Map<string, Promise<StartResult>>;
};

export const createPromptRecords = (): PromptRecords => ({ saved: shallowReactive(new Map()), starts: new Map() });

/** One for all pages of the window: a thread's page goes on with what the new-thread page began. */
export const windowPromptRecords = createPromptRecords();

export function recordKey(scopeKey: string | null, threadId: string): string {
  if (!scopeKey) throw new Error("Sign in to save your prompt.");
  return `${scopeKey}:${threadId}`;
}

/** Marks threads that are still to start, so that this can be told at once, also after a restart. */
const MARK = "tarn-local:starting:";

function onMarks<Result>(use: (marks: Storage) => Result): Result | null {
  try {
    return use(window.localStorage);
  } catch {
    return null; // full, or refused: the prompts themselves are kept elsewhere
  }
}

/** Whether the thread may not exist yet, because its start is under way or to be tried again. */
export function isBeingStarted(threadId: string): boolean {
  const isHere = [...windowPromptRecords.saved.values()].some((record) => record.threadId === threadId);
  return isHere || onMarks((marks) => marks.getItem(MARK + threadId)) !== null;
}

type PromptStorageOptions = {
  /** Whose prompts these are. */
  scopeKey: () => string | null;
  threadId?: (() => string | null) | undefined;
  records?: PromptRecords | undefined;
  database?: Pick<PromptDatabase, "read" | "write" | "remove"> | undefined;
};

export type PromptStorage = ReturnType<typeof usePromptStorage>;

/** Keeps the prompt of a new thread until the thread shows it, so that neither a reload nor a failure loses it. */
export function usePromptStorage({
  scopeKey,
  threadId = () => null,
  records = windowPromptRecords,
  database = promptDatabase,
}: PromptStorageOptions) {
  const keyOf = (id: string) => recordKey(scopeKey(), id);

  return {
    /** The saved submission of the current thread. */
    pending: computed(() => {
      const id = threadId();
      return (id && scopeKey() && records.saved.get(keyOf(id))) || null;
    }),

    async begin(record: SavedSubmission): Promise<void> {
      const key = keyOf(record.threadId);
      console.debug("Saving the first prompt of thread", record.threadId);
      await database.write(key, record);
      onMarks((marks) => marks.setItem(MARK + record.threadId, "1"));
      records.saved.set(key, record);
    },

    /** Reads the submission of a thread back after a reload; false when there was none to read. */
    async restore(id: string): Promise<boolean> {
      const key = keyOf(id);
      if (records.saved.has(key)) return false;
      const stored = await database.read(key);
      if (stored === undefined) return false;
      const record = savedSubmissionSchema.parse(stored);
      if (record.threadId !== id) return false;
      // A submission that began meanwhile is newer.
      if (!records.saved.has(key)) records.saved.set(key, record);
      return true;
    },

    async clear(id: string): Promise<void> {
      const key = keyOf(id);
      try {
        await database.remove(key);
      } catch (error) {
        console.warn("Could not remove the accepted prompt from local storage", error);
      }
      onMarks((marks) => marks.removeItem(MARK + id));
      records.saved.delete(key);
      records.starts.delete(key);
    },
  };
}
