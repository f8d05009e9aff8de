import { Worker } from "node:worker_threads";
import type { CopyThreadAnswer, CopyThreadData } from "./copy-thread.ts";
import type { CopyResult, CopyTask, FileCopierOptions } from "./file-copier.ts";

/** With more, they wait for one another: a file system creates files one at a time. */
const MOST_THREADS = 3;
/** Enough to make the way to a thread and back cheap, few enough to share the work evenly. */
const TASKS_AT_ONCE = 200;

/** Copies many files beside the controller's other work. */
export class CopyThreads implements AsyncDisposable {
  readonly #data: CopyThreadData;
  readonly #threads: Worker[] = [];

  constructor(copies: Omit<FileCopierOptions, "isStopped">) {
    this.#data = { copies, stop: new Int32Array(new SharedArrayBuffer(4)) };
  }

  /**
   * Gives the results in the order of the tasks. When the signal is aborted, it fails with the signal's reason at the
   * next file; no thread copies anything after a failure.
   */
  async copy(tasks: readonly CopyTask[], signal: AbortSignal | undefined): Promise<CopyResult[]> {
    const parts = Array.from({ length: Math.ceil(tasks.length / TASKS_AT_ONCE) }, (_, index) =>
      tasks.slice(index * TASKS_AT_ONCE, (index + 1) * TASKS_AT_ONCE),
    );
    await this.#start(Math.min(MOST_THREADS, parts.length));
    signal?.throwIfAborted();

    const results: CopyResult[][] = [];
    const failures: unknown[] = [];
    const stop = () => void Atomics.store(this.#data.stop, 0, 1);
    signal?.addEventListener("abort", stop);
    let next = 0;
    const work = async (thread: Worker) => {
      try {
        while (next < parts.length && failures.length === 0) {
          const index = next++;
          results[index] = await ask(thread, parts[index]!);
        }
      } catch (error) {
        failures.push(error);
        stop();
      }
    };
    await Promise.all(this.#threads.map(work));
    signal?.removeEventListener("abort", stop);
    signal?.throwIfAborted();
    if (failures.length > 0) throw failures[0];
    return results.flat();
  }

  async #start(count: number): Promise<void> {
    const { COPY_WORKER_URL } = await import("./copy-thread.ts");
    while (this.#threads.length < count) this.#threads.push(new Worker(COPY_WORKER_URL, { workerData: this.#data }));
  }

  async [Symbol.asyncDispose](): Promise<void> {
    await Promise.all(this.#threads.map((thread) => thread.terminate()));
  }
}

async function ask(thread: Worker, tasks: CopyTask[]): Promise<CopyResult[]> {
  const { promise, resolve, reject } = Promise.withResolvers<CopyThreadAnswer>();
  thread.once("message", resolve).once("error", reject);
  thread.postMessage(tasks);
  const answer = await promise.finally(() => thread.off("message", resolve).off("error", reject));
  if ("error" in answer) throw answer.error;
  return answer.results;
}
