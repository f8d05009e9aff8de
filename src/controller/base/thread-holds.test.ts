/*
 * Takes one thread for several holders at once, releases them in turn and compares what a listener
 * saw at each release.
 */
import { expect, test, vi } from "vitest";
import { ThreadHolds } from "./thread-holds.ts";

test("each of those who work on a thread leaves it once, and the next hears of it when the thread is free of them", async () => {
  const log = vi.fn();
  const holds = new ThreadHolds(log);
  const heard: unknown[] = [];
  holds.onReleased(() => {
    throw new Error("No.");
  });
  // Notes the state at the moment of the call, which shows that the hold is already gone by then.
  holds.onReleased((threadId, by) => heard.push([by, holds.keepsFiles(threadId), holds.isHeld(threadId)]));
  const publish = holds.take("t", "publishing");
  await expect(holds.during("t", "delivery", () => Promise.reject(new Error("Full.")))).rejects.toThrow("Full.");
  const [first, second] = [holds.take("t", "review"), holds.take("t", "review")];
  first();
  // Finds its own hold gone and tells nobody, so the other review stays.
  first();
  expect([holds.keepsFiles("t"), holds.isHeld("t", "run", "delivery"), holds.isHeld("other")]).toEqual([
    true,
    false,
    false,
  ]);
  second();
  publish();
  expect(heard).toEqual([
    ["delivery", false, true],
    ["review", true, true],
    ["review", false, true],
    ["publishing", false, false],
  ]);
  // The first listener throws once for each of the four releases.
  expect(log).toHaveBeenCalledTimes(4);
});
