/*
 * Checks that cards wanting one stored result share a single request, that the cache gives up old
 * entries when full, and that a failed load can be repeated. Each test makes its own cache, so
 * nothing passes between them through the shared one.
 */
import { expect, test, vi } from "vitest";
import type { ToolResult } from "#shared/events/tools.ts";
import { createToolResultCache, useStoredToolResult } from "./stored-results.ts";

const result = (id: string): ToolResult => ({ id, ok: true, result: "long", elapsedMs: 1 });
const invocation = (id: string) => ({
  call: { id, name: "Read" as const, args: {}, startedAt: 0 },
  result: null,
  resultStub: { runId: "r", bytes: 60 },
});

test("cards that want the same result ask once, and the ones asked for longest ago go first", async () => {
  // Each result counts for the 60 bytes of its stub. Two make 120, over the limit of 100, so
  // storing `b` drops `a` although nine entries are allowed.
  const cache = createToolResultCache({ entries: 9, bytes: 100 });
  const fetcher = vi.fn(async (_run: string, id: string) => result(id));
  const card = (id: string) => useStoredToolResult(() => invocation(id), { cache, fetcher });
  const cards = [card("a"), card("a")];
  expect(cards[0]!.partial.value).toBe(true);
  await Promise.all(cards.map(({ load }) => load()));
  expect(fetcher).toHaveBeenCalledOnce();
  expect(cards.map((each) => each.invocation.value.result)).toEqual([result("a"), result("a")]);

  await card("b").load();
  expect([cache.get("r:a"), cache.get("r:b")]).toEqual([undefined, result("b")]);
  // What a card shows stays with it.
  expect(cards[0]!.partial.value).toBe(false);
});

test("a result that can't be had is asked for again when the person wants it", async () => {
  // Both null and a rejection must end as failed, and neither may be kept, or the third load would
  // never reach its answer.
  const answers = [null, Promise.reject(new Error("gone")), result("a")];
  const { load, failed, partial } = useStoredToolResult(() => invocation("a"), {
    cache: createToolResultCache(),
    fetcher: async () => answers.shift()!,
  });
  await load();
  expect(failed.value).toBe(true);
  await load();
  expect(failed.value).toBe(true);
  await load();
  expect([failed.value, partial.value]).toEqual([false, false]);
});
