/*
 * Checks when the poller reads, how it slices its keys and which answers it still applies. The
 * clock is faked, and a small page object holds the visibility and the answers, which a test can
 * swap while the poller runs.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { createVisiblePoller } from "./visible-poller.ts";

beforeEach(() => {
  vi.useFakeTimers();
  return () => vi.useRealTimers();
});

function open(options: { sliceSize?: number } = {}) {
  const asked: string[][] = [];
  const results: string[] = [];
  const page = { visible: true, answer: async (keys: string[]) => new Map(keys.map((key) => [key, `${key}!`])) };
  const poller = createVisiblePoller({
    fetch(keys) {
      asked.push(keys);
      // The answer is looked up on each call, so replacing it on the page affects the next read.
      return page.answer(keys);
    },
    apply: (_key, result: string) => void results.push(result),
    visible: () => page.visible,
    ...options,
  });
  return { poller, page, asked, results };
}

test("everything registered is read again and again, in slices, also after a failure", async () => {
  const { poller, page, asked, results } = open({ sliceSize: 2 });
  for (const key of ["a", "b", "c"]) poller.add(key);
  await vi.advanceTimersByTimeAsync(14_999);
  expect(asked).toEqual([]);
  await vi.advanceTimersByTimeAsync(1);
  expect(asked.splice(0)).toEqual([["a", "b"], ["c"]]);
  expect(results.splice(0)).toEqual(["a!", "b!", "c!"]);

  page.answer = () => Promise.reject(new Error("Away."));
  // An immediate key replaces the pending timer and brings all the others along. Both slices are
  // asked although the first one fails.
  poller.add("d", true);
  await vi.advanceTimersByTimeAsync(0);
  expect(asked.splice(0)).toEqual([
    ["a", "b"],
    ["c", "d"],
  ]);
  poller.clear();
  await vi.advanceTimersByTimeAsync(60_000);
  expect([asked, results]).toEqual([[], []]);
});

test("nothing is read while the page is hidden", async () => {
  const { poller, page, asked } = open();
  page.visible = false;
  poller.add("a", true);
  // The immediate read falls due while the page is hidden and is skipped, but the next one is
  // still planned, a full 15 seconds later.
  await vi.advanceTimersByTimeAsync(14_999);
  page.visible = true;
  expect(asked).toEqual([]);
  await vi.advanceTimersByTimeAsync(1);
  expect(asked).toEqual([["a"]]);
});

test("an answer for an earlier registration of the same key is dropped", async () => {
  const { poller, page, results } = open();
  const answer = Promise.withResolvers<Map<string, string>>();
  page.answer = () => answer.promise;
  poller.add("a", true);
  poller.add("b");
  await vi.advanceTimersByTimeAsync(0);
  // Adding the key again makes a new registration, so the answer under way no longer matches it.
  // "b" was in the same slice and still gets its result.
  poller.delete("a");
  poller.add("a");
  answer.resolve(
    new Map([
      ["a", "old"],
      ["b", "new"],
    ]),
  );
  await vi.advanceTimersByTimeAsync(0);
  expect(results).toEqual(["new"]);
});
