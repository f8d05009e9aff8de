import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { effectScope, nextTick, ref } from "vue";
import type { ConversationRun } from "#shared/product/conversation.ts";
import type { RunAttachmentItem } from "#shared/product/run-attachment.ts";
import { useRunAttachments } from "./run-attachments.ts";

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

function open(first: ConversationRun["status"]) {
  const status = ref(first);
  const produced = (id: string) => [{ id } as RunAttachmentItem];
  const shared = vi.fn(async () => produced("shared"));
  const direct = vi.fn(async () => produced("direct"));
  // Holds what the composable registered, so that a test can announce a change by calling it and
  // can see that it was taken out again.
  const listeners: ((runId: string) => void)[] = [];
  const scope = effectScope();
  const items = scope.run(() =>
    useRunAttachments("run", () => status.value, {
      runAttachments: direct as never,
      batch: {
        load: shared as never,
        onChange(listener) {
          listeners.push(listener);
          return () => listeners.pop();
        },
      },
    }),
  )!;
  const ids = () => items.value.map(({ id }) => id);
  return { status, shared, direct, listeners, scope, ids };
}

test("what a working run produces is read again and again, and once more when its end has settled", async () => {
  const { status, shared, direct, ids } = open("streaming");
  await vi.advanceTimersByTimeAsync(10_500);
  // The first call comes from the setup, the others from the live reading; `direct` waits for a
  // change of status or an announcement.
  expect(shared).toHaveBeenCalledTimes(3);
  expect(ids()).toEqual(["shared"]);

  status.value = "done";
  await nextTick();
  await vi.advanceTimersByTimeAsync(1_900);
  expect(direct).toHaveBeenCalledTimes(1);
  // A second change within the settling time clears the timer of the first. That makes three
  // direct reads in all: one for each change and one after the last has settled.
  status.value = "error";
  await nextTick();
  await vi.advanceTimersByTimeAsync(1_900);
  expect(direct).toHaveBeenCalledTimes(2);
  await vi.advanceTimersByTimeAsync(20_000);
  expect(direct).toHaveBeenCalledTimes(3);
  expect(shared).toHaveBeenCalledTimes(3);
  expect(ids()).toEqual(["direct"]);
});

test("a slow answer does not take the place of a newer one, nor does a failure", async () => {
  const { direct, listeners, ids } = open("done");
  await vi.advanceTimersByTimeAsync(0);
  const slow = Promise.withResolvers<RunAttachmentItem[]>();
  // Only the first announcement gets the slow promise. The second is answered at once, so the
  // empty list that arrives later has an older number and is dropped.
  direct.mockReturnValueOnce(slow.promise);
  listeners[0]!("run");
  listeners[0]!("run");
  listeners[0]!("another");
  await vi.advanceTimersByTimeAsync(0);
  slow.resolve([]);
  await vi.advanceTimersByTimeAsync(0);
  expect(ids()).toEqual(["direct"]);
  direct.mockRejectedValueOnce(new Error("gone"));
  listeners[0]!("run");
  await vi.advanceTimersByTimeAsync(0);
  // The slow, the newer and the failed read make three; the announcement for "another" run caused
  // none.
  expect(direct).toHaveBeenCalledTimes(3);
  expect(ids()).toEqual(["direct"]);
});

test("a card that is gone reads nothing more", async () => {
  const { shared, listeners, scope } = open("streaming");
  scope.stop();
  await vi.advanceTimersByTimeAsync(20_000);
  expect(shared).toHaveBeenCalledTimes(1);
  expect(listeners).toEqual([]);
});
