/*
 * Checks order, batching and the limit with loads that stay open until the test settles them.
 */
import { expect, test } from "vitest";
import { createBatchLoader } from "./batch-loader.ts";

/**
 * An immediate runs after the pending microtasks, in which the loader starts its batches.
 */
const turn = () => new Promise(setImmediate);

test("ids are loaded once each, in their order, a few batches at a time", async () => {
  const loads: { ids: string[]; settle: PromiseWithResolvers<void> }[] = [];
  const loader = createBatchLoader({
    batchSize: 2,
    limit: 2,
    load(ids) {
      const settle = Promise.withResolvers<void>();
      loads.push({ ids, settle });
      return settle.promise;
    },
  });
  for (const id of ["a", "b", "a", "c", "d", "e", "f"]) loader.enqueue(id);
  loader.cancel("c");
  await turn();
  expect(loads.map(({ ids }) => ids)).toEqual([
    ["a", "b"],
    ["d", "e"],
  ]);
  expect(["a", "c", "f"].map(loader.has)).toEqual([false, false, true]);

  // "a" stopped waiting when its batch left, so it queues again, behind "f".
  loader.enqueue("a");
  loads[0]!.settle.reject(new Error("Nothing there."));
  await turn();
  expect(loads[2]!.ids).toEqual(["f", "a"]);
});
