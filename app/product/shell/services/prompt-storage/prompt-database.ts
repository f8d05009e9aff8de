import { DISK_FULL } from "#shared/disk-full.ts";
import { inTime } from "#shared/waiting.ts";

const VERSION = 1;
const TIMEOUT = 10_000;

const REASONS = {
  blocked: "Another window of Tarnwick keeps saved prompts from opening. Close it and try again.",
  timeout: "Saved prompts took too long to answer. Try again.",
};

/** A request of the prompt database that could not finish. */
export class PromptStorageError extends Error {
  override name = "PromptStorageError";
  readonly kind: keyof typeof REASONS;
  readonly operation: "open" | IDBTransactionMode;

  constructor(kind: keyof typeof REASONS, operation: "open" | IDBTransactionMode) {
    super(REASONS[kind]);
    this.kind = kind;
    this.operation = operation;
  }
}

type Place = {
  name: string;
  store: string;
  /** Whether a write waits until the disk has it, and not only the system. It takes longer, and outlives a power cut. */
  isStrict?: boolean;
};

export type PromptDatabase = ReturnType<typeof createPromptDatabase>;

/**
 * A database of the browser's own. It holds more than the other storages, and what was written is there after any
 * crash, while they keep the last seconds in memory.
 */
export function createPromptDatabase(place: Place) {
  return {
    read: (key: string): Promise<unknown> => run(place, "readonly", (store) => store.get(key)),
    async write(key: string, value: unknown): Promise<void> {
      await run(place, "readwrite", (store) => store.put(value, key));
    },
    remove: (key: string): Promise<void> => run(place, "readwrite", (store) => store.delete(key)),
    async entries(): Promise<(readonly [string, unknown])[]> {
      let keys: IDBRequest<IDBValidKey[]>;
      const values = await run(place, "readonly", (store) => {
        keys = store.getAllKeys();
        return store.getAll();
      });
      return values.map((value, index) => [String(keys.result[index]), value]);
    },
    /** All or nothing. What is undefined goes. */
    async writeAll(entries: Iterable<readonly [string, unknown]>): Promise<void> {
      await run(place, "readwrite", (store) => {
        for (const [key, value] of entries) {
          if (value === undefined) store.delete(key);
          else store.put(value, key);
        }
        return store.count();
      });
    },
  };
}

/** Keeps the first prompts of threads with their files, until the threads are there. */
export const promptDatabase = createPromptDatabase({ name: "tarn-local-prompts", store: "submissions" });

/** Opens the database for one transaction, and leaves neither open behind it. */
async function run<Result>(
  place: Place,
  mode: IDBTransactionMode,
  ask: (store: IDBObjectStore) => IDBRequest<Result>,
): Promise<Result> {
  const opening = open(place);
  let transaction: IDBTransaction | null = null;
  let isOver = false;

  const answer = opening.then(
    (database) =>
      new Promise<Result>((resolve, reject) => {
        if (isOver) return; // what counts as failed must not be written after all
        const current = database.transaction(place.store, mode, { durability: place.isStrict ? "strict" : "default" });
        const request = ask(current.objectStore(place.store));
        current.oncomplete = () => {
          transaction = null;
          resolve(request.result);
        };
        current.onabort = () => {
          transaction = null;
          reject(current.error ?? new Error("Prompt storage transaction aborted"));
        };
        transaction = current;
      }),
  );
  try {
    return await inTime(answer, TIMEOUT, () => {
      throw new PromptStorageError("timeout", mode);
    });
  } catch (error) {
    throw saysDiskFull(error) ? new Error(DISK_FULL, { cause: error }) : error;
  } finally {
    isOver = true;
    (transaction as IDBTransaction | null)?.abort();
    opening.then(
      (database) => database.close(),
      () => {}, // the answer has told it
    );
  }
}

/** Large values lie in files of their own; when one can't be written, the browser does not name the reason. */
function saysDiskFull(error: unknown): boolean {
  if (!(error instanceof DOMException)) return false;
  return error.name === "QuotaExceededError" || error.message === "Failed to write blobs (IOError)";
}

function open({ name, store }: Place): Promise<IDBDatabase> {
  return new Promise((resolve, reject) => {
    const request = indexedDB.open(name, VERSION);
    let isBlocked = false;
    request.onupgradeneeded = () => request.result.createObjectStore(store);
    request.onblocked = () => {
      isBlocked = true;
      reject(new PromptStorageError("blocked", "open"));
    };
    request.onerror = () => reject(request.error ?? new Error("Prompt storage could not be opened"));
    request.onsuccess = () => {
      const database = request.result;
      // A newer version of the application in another window waits for it.
      database.onversionchange = () => database.close();
      if (isBlocked) database.close();
      else resolve(database);
    };
  });
}
