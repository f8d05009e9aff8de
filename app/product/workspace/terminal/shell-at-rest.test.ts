import { expect, onTestFinished, test, vi } from "vitest";
import { effectScope, nextTick, ref } from "vue";
import { useShellAtRest } from "./shell-at-rest.ts";

test("a shell out of sight rests once no program runs in it, and is given up when nobody comes back", async () => {
  vi.useFakeTimers();
  const scope = effectScope();
  onTestFinished(() => {
    scope.stop();
    vi.useRealTimers();
  });
  const inView = ref(true);
  let atWork = true;
  const onForgotten = vi.fn();
  const atRest = scope.run(() =>
    useShellAtRest({ isInView: () => inView.value, isOpen: () => true, isAtWork: async () => atWork, onForgotten }),
  )!;
  const minutes = (count: number) => vi.advanceTimersByTimeAsync(count * 60_000);

  inView.value = false;
  await minutes(60);
  expect(atRest.value).toBe(false);
  atWork = false;
  await minutes(1);
  expect(atRest.value).toBe(true);

  inView.value = true;
  await nextTick();
  expect(atRest.value).toBe(false);
  await minutes(60);
  expect(onForgotten).not.toHaveBeenCalled();
  inView.value = false;
  await minutes(16);
  expect(onForgotten).toHaveBeenCalled();
});
