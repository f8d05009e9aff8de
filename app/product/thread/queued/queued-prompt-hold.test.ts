/*
 * These tests follow the hold on a queued prompt through opening, renewal, saving, closing and the
 * end of its page. Fake timers drive the renewals, and a mocked service records which run and
 * token each call used.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { effectScope, ref } from "vue";
import { useQueuedPromptHold } from "./queued-prompt-hold.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function open() {
  // Counting gives each hold its own token, so the calls show which hold was meant.
  let holds = 0;
  const service = {
    hold: vi.fn(async (runId: string) => ({ holdToken: `hold ${++holds}`, prompt: `Prompt of ${runId}` })),
    renew: vi.fn(async () => ({ ok: true })),
    release: vi.fn(async () => {}),
    update: vi.fn(async () => {}),
    remove: vi.fn(async () => {}),
  };
  const scope = effectScope();
  const shown = ref(true);
  return { service, scope, shown, ...scope.run(() => useQueuedPromptHold(service, shown))! };
}

test("an open prompt is held until it is saved, or the page goes", async () => {
  const { service, scope, ...held } = open();
  await held.open("a");
  await vi.advanceTimersByTimeAsync(50_000);
  expect(service.renew.mock.calls).toEqual([
    ["a", "hold 1"],
    ["a", "hold 1"],
  ]);
  await held.save("Other");
  expect([service.update.mock.lastCall, held.prompt.value]).toEqual([["a", "hold 1", "Other"], null]);

  await held.open("b");
  // A refused renewal marks the hold as lost, yet stopping the scope still releases it. The saved
  // prompt "a" is not released as well.
  service.renew.mockResolvedValue({ ok: false });
  await vi.advanceTimersByTimeAsync(20_000);
  expect(held.lost.value).toBe(true);
  scope.stop();
  expect(service.release.mock.calls).toEqual([["b", "hold 2"]]);
});

test("who leaves the page lets the queue go on, and learns on coming back whether the prompt still waits", async () => {
  const { service, shown, ...held } = open();
  await held.open("a");
  shown.value = false;
  await vi.advanceTimersByTimeAsync(120_000);
  expect(service.renew).not.toHaveBeenCalled();
  service.renew.mockResolvedValue({ ok: false });
  shown.value = true;
  // No time passes, so this renewal comes from the return to the page and not from the timer.
  await vi.advanceTimersByTimeAsync(0);
  expect([held.lost.value, held.prompt.value]).toEqual([true, "Prompt of a"]);
});

test("a prompt that was closed before its hold came is given back, and one that fails to be saved stays open", async () => {
  const { service, ...held } = open();
  // Left unawaited so that the close comes before the hold's answer.
  const opening = held.open("a");
  held.close();
  await opening;
  expect(service.release.mock.calls).toEqual([["a", "hold 1"]]);

  await held.open("b");
  service.update.mockRejectedValue(new Error("No."));
  await expect(held.save("Other")).rejects.toThrow("No.");
  await vi.advanceTimersByTimeAsync(0);
  expect([held.prompt.value, held.lost.value]).toEqual(["Prompt of b", false]);

  // The same failed save now meets a refused renewal, which is what turns lost to true while the
  // prompt stays open.
  service.renew.mockResolvedValue({ ok: false });
  await expect(held.save("Other")).rejects.toThrow("No.");
  await vi.advanceTimersByTimeAsync(0);
  expect([held.prompt.value, held.lost.value]).toEqual(["Prompt of b", true]);
});
