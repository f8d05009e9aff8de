import type { DiffFileEntry, FileContents, LiveChange } from "./model/diff-file-entry.ts";

export type DiffRequest = { id: number; change: LiveChange; contents: FileContents; ignoreWhitespace: boolean };
export type DiffReply = { id: number; entry: DiffFileEntry | null };

/** Makes the entry of a change; null when the file has nothing to compare. */
export type Differ = (
  change: LiveChange,
  contents: FileContents,
  options: { ignoreWhitespace: boolean },
) => Promise<DiffFileEntry | null>;

/** A differ that does not hold up the page. It ends with the signal. */
export function createDiffer(signal: AbortSignal): Differ {
  let worker: Worker | undefined;
  let lastId = 0;
  const waiting = new Map<number, (entry: DiffFileEntry | null) => void>();
  signal.addEventListener("abort", () => worker?.terminate());

  function start(): Worker {
    const started = new Worker(new URL("./diff-worker.ts", import.meta.url), { type: "module" });
    started.onmessage = ({ data: { id, entry } }: MessageEvent<DiffReply>) => {
      waiting.get(id)?.(entry);
      waiting.delete(id);
    };
    return started;
  }

  return ({ path, status, oldPath }, contents, { ignoreWhitespace }) => {
    worker ??= start();
    const id = ++lastId;
    return new Promise((resolve) => {
      waiting.set(id, resolve);
      const change = { path, status, oldPath };
      worker!.postMessage({ id, change, contents, ignoreWhitespace } satisfies DiffRequest);
    });
  };
}
