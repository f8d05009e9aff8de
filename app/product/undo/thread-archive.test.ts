/*
 * Archives the same thread repeatedly while its page is shown, hidden and shown again, and checks
 * which answers still reach the person.
 */
import { afterEach, expect, test, vi } from "vitest";
import { effectScope, nextTick, ref } from "vue";
import { toast } from "#kit/toast.ts";
import { useThreadArchive } from "./thread-archive.ts";

const scope = effectScope();
afterEach(() => {
  scope.stop();
  vi.restoreAllMocks();
});

test("whoever turns to another page is neither led away from it nor asked there", async () => {
  const told = vi.spyOn(toast, "custom").mockReturnValue("");
  const answer = { archivedAt: null, openPullRequestCount: 0, closedPullRequestCount: 0 };
  // The first answers ask for a confirmation because of two live runs.
  const archiving = vi.fn(async () => ({ ...answer, requiresConfirmation: true, liveRunCount: 2 }));
  const shown = ref(true);
  const leave = vi.fn(async () => async () => {});
  const service = { archive: archiving } as never;
  const { archive, asking } = scope.run(() => useThreadArchive(service, async () => {}, { shown, leave }))!;
  const thread = { id: "1", title: "Shop" };

  await archive(thread);
  expect(asking.value).toMatchObject({ id: "1", liveRunCount: 2 });
  shown.value = false;
  // The watcher that clears the question runs with the next flush, not at once.
  await nextTick();
  expect(asking.value).toBeNull();
  // Here the answer comes while the page is hidden, so the question is never put.
  await archive(thread);
  expect(asking.value).toBeNull();

  const failed = vi.spyOn(toast, "error").mockReturnValue("");
  // With `stays` no question can be put, so the need for one is told as a failure.
  await archive(thread, { stays: true });
  expect([asking.value, failed.mock.calls[0]?.[0]]).toEqual([null, "Could not archive thread"]);

  // From here the archive goes through without a question.
  archiving.mockResolvedValue({ ...answer, requiresConfirmation: false, liveRunCount: 0 });
  await archive(thread);
  expect(leave).not.toHaveBeenCalled();
  expect(told).not.toHaveBeenCalled();
  shown.value = true;
  await archive(thread);
  expect(leave).toHaveBeenCalledOnce();
  expect(told).toHaveBeenCalledOnce();
});
