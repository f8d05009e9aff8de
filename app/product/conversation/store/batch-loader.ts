export type BatchLoader = ReturnType<typeof createBatchLoader>;

type BatchLoaderOptions = {
  batchSize: number;
  /** How many batches may be under way at once. */
  limit: number;
  /** Its failure is its own matter. */
  load(ids: string[]): Promise<unknown>;
};

/** Loads things by their ids, in the order in which they were asked for and a few at a time. */
export function createBatchLoader({ batchSize, limit, load }: BatchLoaderOptions) {
  const queue: string[] = [];
  const waiting = new Set<string>();
  let underWay = 0;

  function nextBatch(): string[] {
    const batch: string[] = [];
    while (batch.length < batchSize && queue.length > 0) {
      const id = queue.shift()!;
      if (waiting.delete(id)) batch.push(id);
    }
    return batch;
  }

  function pump(): void {
    while (underWay < limit && queue.length > 0) {
      const batch = nextBatch();
      if (batch.length === 0) return;
      underWay++;
      void load(batch)
        .catch(() => {})
        .finally(() => {
          underWay--;
          pump();
        });
    }
  }

  return {
    enqueue(id: string): void {
      if (waiting.has(id)) return;
      waiting.add(id);
      queue.push(id);
      // Ids that are asked for together come in one batch.
      queueMicrotask(pump);
    },
    cancel(id: string): void {
      waiting.delete(id);
    },
    has: (id: string): boolean => waiting.has(id),
  };
}
