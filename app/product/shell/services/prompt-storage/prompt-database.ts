import { inTime } from "#shared/waiting.ts";

const NAME = "tarn-local-prompts";
const VERSION = 1;
const STORE = "submissions";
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

/** Keeps prompts with their files in the browser's own database, which holds more than its other storages. */
export const promptDatabase = {
  read: (key: string): Promise<unknown> => run("readonly", (store) => store.get(key)),
  async write(key: string, value: unknown): Promise<void> {
    await run("readwrite", (store) => store.put(value, key));
  },
  remove: (key: string): Promise<void> => run("readwrite", (store) => store.delete(key)),
};
export type PromptDatabase = typeof promptDatabase;

/** Opens the database for one transaction, and leaves neither open behind it. */
async function run<Result>(
  mode: IDBTransactionMode,
  ask: (store: IDBObjectStore) => IDBRequest<Result>,
): Promise<Result> {
  const opening = open();
  let transaction: IDBTransaction | null = null;
  let isOver = false;

  const answer = opening.then(
    (database) =>
      new Promise<Result>((resolve, reject) => {
        if (isOver) return; // what counts as failed must not be written after all
        const current = database.transaction(STORE, mode);
        const request = ask(current.objectStore(STORE));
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
  } finally {
    isOver = true;
    (transaction as IDBTransaction | null)?.abort();
    opening.then(
      (database) => database.close(),
      () => {}, // the answer has told it
    );
  }
}

function open(): Promise<IDBDatabase> {
  return new Promise((resolve, reject) => {
    const request = indexedDB.open(NAME, VERSION);
    let isBlocked = false;
    request.onupgradeneeded = () => request.result.createObjectStore(STORE);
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
