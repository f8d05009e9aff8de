/*
 * Settles each run by hand, so that the order in which calls arrive and runs end is fixed.
 */
import { expect, test } from "vitest";
import { joinRefreshes } from "./joined-refresh.ts";

test("calls that come while a refresh runs share the next one, also when the first fails", async () => {
  const runs: PromiseWithResolvers<void>[] = [];
  const refresh = joinRefreshes(() => {
    const run = Promise.withResolvers<void>();
    runs.push(run);
    return run.promise;
  });
  const first = refresh();
  const joined = [refresh(), refresh()];
  // The two joined calls wait for this run to settle either way, so its failure starts the second
  // run.
  runs[0]!.reject(new Error("The controller is away."));
  await expect(first).rejects.toThrow("The controller is away.");
  await expect.poll(() => runs.length).toBe(2);
  // The second run is still pending, so this call cannot join it and gets a third.
  const later = refresh();
  runs[1]!.resolve();
  await Promise.all(joined);
  await expect.poll(() => runs.length).toBe(3);
  runs[2]!.resolve();
  await later;
});
