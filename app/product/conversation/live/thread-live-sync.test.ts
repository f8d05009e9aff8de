/*
 * Drives the live sync of an open thread's page through its inputs: refs for runs and visibility,
 * events on a stubbed window, and an activity stream fed by hand. The refresh functions are mocks,
 * so their call counts tell which trigger led to a read. Fake time separates what happens at once
 * from the delayed reads, the interval and the reopening of the stream.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { computed, createApp, effectScope, nextTick, ref, shallowRef } from "vue";
import type { ActivityTick } from "#ipc/streams.ts";
import { conversationRun } from "#test/conversation-snapshot.ts";
import { ConversationStreamError } from "../../shell/base/connection/live-stream.ts";
import { useThreadLiveSync } from "./thread-live-sync.ts";
import { useThreadVisible } from "./thread-visible.ts";

const run = "00000000-0000-4000-8000-000000000001";

beforeEach(() => {
  vi.useFakeTimers();
  // The sync triggers listen on `window` for focus and pageshow, so a bare event target is enough.
  vi.stubGlobal("window", new EventTarget());
  return () => {
    vi.useRealTimers();
    vi.unstubAllGlobals();
  };
});

/** A thread's page with one run at work. */
function open() {
  // One entry for each wait on the stream. Opening it adds the first, and each tick that is taken
  // adds another, so the length also shows a reopening.
  const activity: PromiseWithResolvers<ActivityTick | null>[] = [];
  const page = {
    runs: shallowRef([conversationRun({ id: run, status: "streaming" })]),
    latestRunId: ref<string | null>(run),
    streamingRunIds: shallowRef<ReadonlySet<string>>(new Set([run])),
    visible: ref(true),
    hasThread: ref(true),
    refreshThread: vi.fn(async () => {}),
    refreshThreadData: vi.fn(async () => {}),
    refreshAfterRun: vi.fn(async () => {}),
    reconnectChatStreams: vi.fn(),
    onChangeTick: vi.fn(),
  };
  const scope = effectScope();
  scope.run(() => {
    const isOpen = createApp({}).runWithContext(useThreadVisible);
    useThreadLiveSync({
      ...page,
      visible: computed(() => isOpen.value && page.visible.value),
      conversation: {
        threadId: "thread",
        feed: {
          async *activity(signal) {
            for (;;) {
              const next = Promise.withResolvers<ActivityTick | null>();
              activity.push(next);
              // Without this an aborted reader would wait for ever on a tick that does not come.
              signal.addEventListener("abort", () => next.resolve(null));
              const tick = await next.promise;
              if (!tick) return;
              yield tick;
            }
          },
        },
      },
    });
  });
  return { ...page, activity, leave: () => scope.stop() };
}
const turn = () => vi.advanceTimersByTimeAsync(0);

test("after a run the thread is read at once, and again while the run's traces settle, until the page goes", async () => {
  const { streamingRunIds, refreshThread, refreshAfterRun, leave } = open();
  streamingRunIds.value = new Set();
  await turn();
  expect(refreshAfterRun).toHaveBeenCalledExactlyOnceWith({ parentRunId: run });
  // Counted rather than fixed, because the end of streaming and the timer of 0 ms each refresh the
  // thread.
  const atOnce = refreshThread.mock.calls.length;
  await vi.advanceTimersByTimeAsync(2_000);
  expect(refreshThread).toHaveBeenCalledTimes(atOnce + 1);
  leave();
  // Long enough for the read due 8 seconds after the run and for the interval, both of which
  // leaving has cancelled.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(refreshThread).toHaveBeenCalledTimes(atOnce + 1);
});

test("whatever brings the person back during a sync is one more sync", async () => {
  const { refreshThread, reconnectChatStreams, leave } = open();
  const first = Promise.withResolvers<void>();
  refreshThread.mockReturnValueOnce(first.promise);
  window.dispatchEvent(new Event("focus"));
  // Both arrive while the first sync hangs, and share the single waiting place.
  for (const event of ["pageshow", "focus"]) window.dispatchEvent(new Event(event));
  await turn();
  expect(refreshThread).toHaveBeenCalledOnce();
  first.resolve();
  await turn();
  expect(refreshThread).toHaveBeenCalledTimes(2);
  expect(reconnectChatStreams).toHaveBeenLastCalledWith({ activeOnly: true });
  leave();
});

test.each(["hidden", "closed"])("a page that was %s while it was read again opens nothing any more", async (how) => {
  const { visible, refreshThread, reconnectChatStreams, activity, leave } = open();
  const reading = Promise.withResolvers<void>();
  refreshThread.mockReturnValueOnce(reading.promise);
  // The sync starts within this dispatch and is held at `refreshThread`, so the page goes away in
  // the middle of it.
  window.dispatchEvent(new Event("focus"));
  if (how === "closed") leave();
  else visible.value = false;
  await turn();
  reading.resolve();
  await vi.advanceTimersByTimeAsync(60_000);
  // The one opening is from the setup; a restart after the read would have made it two.
  expect([activity.length, reconnectChatStreams.mock.calls.length]).toEqual([1, 0]);
  leave();
});

test("time alone refreshes only while something is at work, and in sight", async () => {
  const { runs, visible, refreshThread, leave } = open();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(refreshThread).toHaveBeenCalledOnce();
  // `streamingRunIds` stays as it was, so no refresh after a run mixes into the count.
  runs.value = [conversationRun({ id: run })];
  await vi.advanceTimersByTimeAsync(60_000);
  expect(refreshThread).toHaveBeenCalledOnce();
  visible.value = false;
  await nextTick();
  window.dispatchEvent(new Event("focus"));
  await turn();
  expect(refreshThread).toHaveBeenCalledOnce();
  // Coming into sight counts as a return, which syncs even when no run is at work.
  visible.value = true;
  await turn();
  expect(refreshThread).toHaveBeenCalledTimes(2);
  leave();
});

test("changes within two seconds are read together; what the thread is busy with changes nothing", async () => {
  const { activity, refreshThread, onChangeTick, leave } = open();
  for (let at = 1; at <= 10; at++) {
    activity.at(-1)!.resolve({ at, kind: "change" });
    // Lets the reader take the tick and wait again; otherwise the next round would resolve the
    // same promise twice.
    await turn();
  }
  activity.at(-1)!.resolve({ at: 11, kind: "activity" });
  await vi.advanceTimersByTimeAsync(2_000);
  expect(onChangeTick).toHaveBeenCalledTimes(10);
  // The first change sets the timer and the other nine leave it alone, so all ten end in one read.
  expect(refreshThread).toHaveBeenCalledOnce();
  leave();
});

// The columns are the kind of break, how often the stream was opened, and how often the data was
// read again. A transient break reopens after 500 ms; the other kind leaves the stream closed.
test.each([
  ["transient", 2, 1],
  ["not-found", 1, 0],
] as const)("activity that breaks off as %s", async (kind, opened, refreshed) => {
  const { activity, refreshThreadData, leave } = open();
  activity[0]!.reject(new ConversationStreamError(kind, "Broken."));
  await vi.advanceTimersByTimeAsync(30_000);
  expect(activity).toHaveLength(opened);
  expect(refreshThreadData).toHaveBeenCalledTimes(refreshed);
  leave();
});
