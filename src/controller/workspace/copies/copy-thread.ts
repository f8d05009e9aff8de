import { parentPort, workerData } from "node:worker_threads";
import type { CopyResult, CopyTask, FileCopierOptions } from "./file-copier.ts";
import { FileCopier } from "./file-copier.ts";

/**
 * Where this module lies. Import it by `import()` alone: then the build keeps it a file of its own, from which a thread
 * can start.
 */
export const COPY_WORKER_URL = new URL(import.meta.url);

export type CopyThreadData = {
  copies: Omit<FileCopierOptions, "isStopped">;
  /** Its first number is 0 until the copying has to stop. */
  stop: Int32Array;
};

export type CopyThreadAnswer = { results: CopyResult[] } | { error: unknown };

const data = workerData as CopyThreadData | null;
if (data?.copies) {
  const copier = new FileCopier({ ...data.copies, isStopped: () => Atomics.load(data.stop, 0) !== 0 });
  parentPort!.on("message", (tasks: CopyTask[]) => {
    let answer: CopyThreadAnswer;
    try {
      answer = { results: copier.copy(tasks) };
    } catch (error) {
      answer = { error };
    }
    parentPort!.postMessage(answer);
  });
}
