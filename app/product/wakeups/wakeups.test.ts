/*
 * Checks the texts for wake-ups against a fixed moment, and when useThreadWakeups lists them again
 * by a fake clock. The helper makes an entry from its seconds after NOW and uses that number as
 * the id, so an expected order can be read off the ids. The clock starts at NOW before each test,
 * and its timers run as a test advances it.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { effectScope } from "vue";
import type { WakeupView } from "#ipc/wakeups.ts";
import { toast } from "#kit/toast.ts";
import { useThreadWakeups } from "./thread-wakeups.ts";
import { wakeupIndicator, wakeupRows } from "./wakeup-texts.ts";

const NOW = Date.parse("2026-01-01T12:00:00Z");
/**
 * Given fields win over the defaults: `wakeup(0, { nextRunAt: null })` keeps the id "0" but has no
 * time.
 */
const wakeup = (seconds: number, fields: Partial<WakeupView> = {}): WakeupView => ({
  id: `${seconds}`,
  threadId: "thread",
  kind: "wakeup",
  reason: "Look at the build",
  prompt: null,
  nextRunAt: new Date(NOW + seconds * 1_000).toISOString(),
  recurrence: null,
  runsDone: 0,
  maxRuns: 1,
  until: null,
  summary: "",
  ...fields,
});
const schedule = {
  kind: "schedule",
  recurrence: "every 30 minutes",
  runsDone: 10,
  maxRuns: 10,
  until: "2026-01-08T12:00:00Z",
} as const;

test.each<[WakeupView, string]>([
  [wakeup(720), "Wakes in 12 minutes"],
  [wakeup(-30), "Waking now"],
  [wakeup(-300), "Was due 5m 00s ago"],
  [wakeup(60, { kind: "schedule" }), "Runs in 1 minute"],
  [wakeup(-5, schedule), "Starting now"],
])("%# says %j…", (view, title) => {
  expect(wakeupIndicator([view], NOW)?.title).toBe(title);
});

test("the soonest one stands for all, and a schedule says how far it is", () => {
  // Out of order on purpose. Three have a time and the soonest speaks for them, so two are left
  // for `more`.
  const all = [wakeup(900), wakeup(60, schedule), wakeup(1_800), wakeup(0, { nextRunAt: null })];
  expect(wakeupIndicator(all, NOW)).toMatchObject({
    id: "60",
    more: 2,
    detail: "10 of 10 · every 30 minutes · until Jan 8",
  });
  expect(wakeupRows(all, NOW).map(({ id }) => id)).toEqual(["60", "900", "1800", "0"]);
  expect(wakeupRows(all, NOW)[0]!.when).toContain("10 of 10 runs done · until Jan 8");
});

beforeEach(() => void vi.useFakeTimers({ now: NOW }));
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test("is listed again when one was due, also after a failure, but never in haste, and one due in a month lists nothing without pause", async () => {
  const list = vi.fn(async () => [wakeup(2)]);
  const cancel = vi.fn(async () => false);
  const scope = effectScope();
  const wakeups = scope.run(() =>
    useThreadWakeups({
      service: { history: false, list, cancel },
      threadId: "thread",
      // The version stays the same, so no listing here comes from a change of it.
      version: () => 1,
      enabled: () => true,
    }),
  )!;
  await vi.advanceTimersByTimeAsync(4_900);
  expect(list).toHaveBeenCalledTimes(1);
  // Forty days are 3,456,000,000 ms, more than the 2,147,483,647 a timer can hold; a longer delay
  // would fire at once and list without end.
  list.mockRejectedValueOnce(new Error("Away.")).mockResolvedValue([wakeup(40 * 86_400)]);
  await vi.advanceTimersByTimeAsync(200);
  expect(list).toHaveBeenCalledTimes(2);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(list).toHaveBeenCalledTimes(3);

  const told = vi.spyOn(toast, "info").mockReturnValue("");
  await wakeups.cancel("gone");
  // The cancelling that found nothing tells the person so and lists a fourth time.
  expect([told.mock.lastCall, list.mock.calls.length]).toEqual([["It already ran or ended."], 4]);
  scope.stop();
  expect(vi.getTimerCount()).toBe(0);
});
