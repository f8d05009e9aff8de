/*
 * Drives the presence reporting with fake timers and hand-set refs, and reads the reports it
 * makes. Together the tests cover the order of claim and release, the repeated claims in between,
 * the ways a claim ends, and what follows from a report's answer or failure.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { effectScope, nextTick, ref } from "vue";
import { reportViewingPresence } from "./viewing-presence.ts";

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

/** A page that shows a thread in a window that the person has in front of them. */
function open(report = vi.fn(async (_subject: string, _viewing: boolean) => 0)) {
  const subject = ref<string | null>("thread:a");
  const visibility = ref<DocumentVisibilityState>("visible");
  const focused = ref(true);
  const page = new EventTarget();
  const onMarked = vi.fn();
  const scope = effectScope();
  scope.run(() => reportViewingPresence(subject, { report, onMarked, visibility, focused, page }));
  // Empties the recorded calls as it returns them, so each reading holds only what came since the
  // last.
  const reports = () => report.mock.calls.splice(0);
  return { subject, visibility, focused, page, onMarked, scope, reports };
}

test("another subject is claimed once the old one is released", async () => {
  const { subject, scope, reports } = open();
  subject.value = "thread:b";
  await nextTick();
  // Stopping the scope runs the watcher's cleanup, which releases the second subject; the minute
  // after it shows that no heartbeat is left.
  scope.stop();
  vi.advanceTimersByTime(60_000);
  expect(reports()).toEqual([
    ["thread:a", true],
    ["thread:a", false],
    ["thread:b", true],
    ["thread:b", false],
  ]);
});

test("a subject stays claimed while it is in front of the person, and no longer", async () => {
  const { visibility, focused, page, reports } = open();
  // One claim comes at once and one every 10 seconds, so 29 seconds give three, at 0, 10 and 20.
  vi.advanceTimersByTime(29_000);
  const claims = reports();
  expect(claims.length).toBeGreaterThan(1);
  expect(new Set(claims.map(String))).toEqual(new Set(["thread:a,true"]));

  // Losing focus already turns the viewed subject to null. Hiding the window leaves it null, so no
  // second release follows.
  focused.value = false;
  await nextTick();
  visibility.value = "hidden";
  await nextTick();
  vi.advanceTimersByTime(60_000);
  expect(reports()).toEqual([["thread:a", false]]);

  focused.value = true;
  visibility.value = "visible";
  await nextTick();
  page.dispatchEvent(new Event("pagehide"));
  vi.advanceTimersByTime(60_000);
  expect(reports()).toEqual([
    ["thread:a", true],
    ["thread:a", false],
  ]);
});

test("tells of notifications that were marked read; a failed report harms nothing", async () => {
  // The first report rejects and counts as 0 marked; the next heartbeat answers 2, which calls
  // onMarked.
  const report = vi.fn(async () => 2).mockRejectedValueOnce(new Error("The controller restarts."));
  const { onMarked } = open(report);
  await vi.advanceTimersByTimeAsync(0);
  expect(onMarked).not.toHaveBeenCalled();
  await vi.advanceTimersToNextTimerAsync();
  expect(onMarked).toHaveBeenCalledOnce();
});
