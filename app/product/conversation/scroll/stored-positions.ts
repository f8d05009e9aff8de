import { z } from "zod";

/** Where a reader was in a thread: at its end, or so many pixels below the beginning of a run. */
export type ScrollTarget = "bottom" | { runId: string; offset: number };

const KEY = "tarn-local:thread-positions";
const MAX_THREADS = 200;

const positionsSchema = z.array(
  z.tuple([z.string(), z.union([z.literal("bottom"), z.object({ runId: z.string(), offset: z.number() })])]),
);

function read(storage: Storage): Map<string, ScrollTarget> {
  try {
    return new Map(positionsSchema.parse(JSON.parse(storage.getItem(KEY) ?? "[]")));
  } catch {
    return new Map(); // written by another version, or nowhere to read
  }
}

export const storedPosition = (threadId: string, storage: Storage = localStorage): ScrollTarget | null =>
  read(storage).get(threadId) ?? null;

/** Keeps the position; of threads read longest ago it is forgotten. */
export function storePosition(threadId: string, target: ScrollTarget, storage: Storage = localStorage): void {
  const positions = read(storage);
  positions.delete(threadId);
  positions.set(threadId, target);
  try {
    storage.setItem(KEY, JSON.stringify([...positions].slice(-MAX_THREADS)));
  } catch {
    // The thread opens at its newest turn then.
  }
}
