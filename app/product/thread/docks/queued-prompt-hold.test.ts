import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { effectScope } from "vue";
import { useQueuedPromptHold } from "./queued-prompt-hold.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function open() {
  let holds = 0;
  const service = {
    hold: vi.fn(async (runId: string) => ({ holdToken: `hold ${++holds}`, prompt: `Prompt of ${runId}` })),
    renew: vi.fn(async () => ({ ok: true })),
    release: vi.fn(async () => {}),
    update: vi.fn(async () => {}),
    remove: vi.fn(async () => {}),
  };
  const scope = effectScope();
  return { service, scope, ...scope.run(() => useQueuedPromptHold(service))! };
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
  service.renew.mockResolvedValue({ ok: false });
  await vi.advanceTimersByTimeAsync(20_000);
  expect(held.lost.value).toBe(true);
  scope.stop();
  expect(service.release.mock.calls).toEqual([["b", "hold 2"]]);
});

test("a prompt that was closed before its hold came is given back, and a failed save keeps it open", async () => {
  const { service, ...held } = open();
  const opening = held.open("a");
  held.close();
  await opening;
  expect(service.release.mock.calls).toEqual([["a", "hold 1"]]);

  await held.open("b");
  service.update.mockRejectedValue(new Error("No."));
  await expect(held.save("Other")).rejects.toThrow("No.");
  expect(held.prompt.value).toBe("Prompt of b");
});
