/*
 * Checks which notice each availability turns into, and that a recovery neither overlaps with
 * itself nor passes its failure on.
 */
import { expect, test, vi } from "vitest";
import { type Availability, availabilityNotice, READY, useRecovery } from "./availability.ts";

const recovery = { label: "Check again", run: () => {} };

test.each<[Availability, ReturnType<typeof availabilityNotice>]>([
  [READY, null],
  [{ state: "loading" }, null],
  [
    { state: "loading", message: "Checking…" },
    { tone: "active", live: true, message: "Checking…" },
  ],
  [
    { state: "unavailable", reason: "setup-required", message: "Pick a model.", recovery },
    { tone: "neutral", live: false, message: "Pick a model.", recovery },
  ],
  [
    { state: "unavailable", reason: "offline", message: "No network." },
    { tone: "attention", live: false, message: "No network." },
  ],
])("%o is told as %o", (availability, notice) => {
  expect(availabilityNotice(availability)).toEqual(notice);
});

// The action stays pending on a promise that the test settles by hand, so the second call surely
// falls within the first.
test("a recovery runs once at a time, and may fail", async () => {
  const { running, run } = useRecovery();
  const attempt = Promise.withResolvers<void>();
  const action = vi.fn(() => attempt.promise);
  const first = run(action);
  // Returns at once because `running` is already true; waiting for the pending action here would
  // hang the test.
  await run(action);
  expect(action).toHaveBeenCalledTimes(1);
  expect(running.value).toBe(true);
  attempt.reject(new Error("still broken"));
  // Resolves despite the rejection, since `run` swallows it.
  await first;
  expect(running.value).toBe(false);
});
