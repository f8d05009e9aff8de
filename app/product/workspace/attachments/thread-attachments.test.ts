/*
 * Runs useThreadAttachments against a service kept in memory, with fake timers in place of the
 * clock. `open` starts it in an effect scope, and the tests then change run statuses, the activity
 * flag or the produced items and advance time, so that watchers, queued readings and the settling
 * timer can finish. Pages and single runs are answered from the same map, so an item put there is
 * found by whichever reading comes next.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { effectScope, nextTick, ref } from "vue";
import type { ConversationRun } from "#shared/product/conversation.ts";
import { useThreadAttachments } from "./thread-attachments.ts";

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

type Run = Pick<ConversationRun, "id" | "status">;
const done = (count: number): Run[] =>
  Array.from({ length: count }, (_, n) => ({ id: `run-${n + 1}`, status: "done" }));
const shot = (id: string) => ({ id, kind: "screenshot", failed: false });

/**
 * Gives each first run one screenshot and returns once the first page is in. `shown` counts runs,
 * not items.
 */
async function open(first: Run[]) {
  const runs = ref(first);
  const active = ref(true);
  const made = new Map(first.map(({ id }) => [id, [shot(`${id} shot`)]]));
  const pages: (string | null)[] = [];
  // Direct and batch readings share this mock, so one assertion covers both.
  const direct = vi.fn(async (runId: string) => made.get(runId) ?? []);
  const scope = effectScope();
  const attachments = scope.run(() =>
    useThreadAttachments({
      threadId: "thread",
      runs: () => runs.value,
      active: () => active.value,
      service: {
        async threadAttachments({ cursor, limit }: { cursor: string | null; limit: number }) {
          pages.push(cursor);
          const from = Number(cursor ?? 0);
          const ids = [...made.keys()].slice(from, from + limit);
          const nextCursor = from + limit < made.size ? String(from + limit) : null;
          const totalCount = [...made.values()].flat().length;
          return { groups: ids.map((runId) => ({ runId, items: made.get(runId) })), totalCount, nextCursor };
        },
        runAttachments: direct,
        batch: { load: direct, onChange: () => () => {} },
      } as never,
    }),
  )!;
  // Zero milliseconds are enough to drain the promises of the first reading, which the composable
  // starts by itself.
  await vi.advanceTimersByTimeAsync(0);
  return { runs, active, made, pages, direct, scope, ...attachments, shown: () => attachments.produced.value.size };
}

test("a long thread comes in pages of twenty runs", async () => {
  const { loadMore, shown, hasMore, totalCount, pages } = await open(done(45));
  expect([shown(), hasMore(), totalCount.value]).toEqual([20, true, 45]);
  await loadMore();
  expect(shown()).toBe(40);
  await loadMore();
  expect([shown(), hasMore(), totalCount.value]).toEqual([45, false, 45]);
  // The cursor is an offset here: 40 + 20 passes 45, so the third page is the last.
  expect(pages).toEqual([null, "20", "40"]);
});

test("what a run produces at its end appears by itself, at once and when that has settled", async () => {
  const working: Run = { id: "run-3", status: "streaming" };
  const { runs, made, totalCount, ...panel } = await open([...done(2), working]);
  expect(totalCount.value).toBe(3);
  // Two items replace the one run-3 had, so the total goes from 3 to 4, and the late one makes it
  // 5.
  made.set("run-3", [shot("one"), shot("two")]);
  runs.value = [...done(2), { ...working, status: "done" }];
  await nextTick();
  await vi.advanceTimersByTimeAsync(0);
  expect(panel.produced.value.get("run-3")).toHaveLength(2);
  made.get("run-3")!.push(shot("late"));
  await vi.advanceTimersByTimeAsync(2_000);
  expect(panel.produced.value.get("run-3")).toHaveLength(3);
  expect(totalCount.value).toBe(5);
});

test("a panel that nobody sees reads nothing, and catches up when it is seen", async () => {
  const { runs, active, made, direct, ...panel } = await open([{ id: "run-1", status: "streaming" }]);
  active.value = false;
  await nextTick();
  // Opening has already read the streaming run once.
  direct.mockClear();
  made.set("run-1", [shot("one"), shot("two")]);
  runs.value = done(1);
  await vi.advanceTimersByTimeAsync(20_000);
  expect(direct).not.toHaveBeenCalled();
  active.value = true;
  await vi.advanceTimersByTimeAsync(0);
  expect(panel.produced.value.get("run-1")).toHaveLength(2);
});
