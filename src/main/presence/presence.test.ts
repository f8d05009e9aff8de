/*
 * Follows the presence code from listed threads to what the person sees. Hand-made thread
 * summaries go through `deriveAppState` into a Dock of mocks, and a `ThreadWatch` runs on fake
 * timers against a faked controller, so that waits can be checked to the millisecond. The last
 * cases map a notification's subject to its route.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import type { LocalThreadSummary } from "#ipc/threads.ts";
import type { MenuItem, Port } from "#platform/types.ts";
import { listedRun, listedThread, threadId } from "#test/listed-threads.ts";
import { createChannel } from "../../platform/loopback/ports.ts";
import { AppDock } from "./app-dock.ts";
import { type AppState, deriveAppState } from "./app-state.ts";
import { routeForSubject } from "./os-notifications.ts";
import { ThreadWatch } from "./thread-watch.ts";

const asking = (number: number) =>
  listedThread(number, { latestRun: listedRun("running", { pendingAsk: "permission" }) });

describe("the Dock", () => {
  test("counts what waits for the person and leads to the latest threads", () => {
    // Left out before anything is counted, so neither the badge nor the menu shows it although it
    // has a pending ask.
    const archived = { ...asking(9), archivedAt: "2026-07-27T10:00:00.000Z" };
    const state = deriveAppState([
      archived,
      listedThread(1, { title: "A".repeat(60), latestRun: listedRun("done", { attention: "review" }) }),
      asking(2),
      listedThread(3, { title: "", latestRun: listedRun("done", { attention: null }) }),
      listedThread(4, { latestRun: listedRun("error", { attention: "reply" }) }),
    ]);
    const { dock, shell, actions } = appDock();
    dock.apply(state);
    // Thread 2 has a pending ask and thread 1 is done with attention. Thread 3 is done without it
    // and thread 4 ended in an error, so neither counts.
    expect(shell.badge).toHaveBeenLastCalledWith(2);
    const [items] = shell.menu.mock.lastCall!;
    const labels = items.flatMap(({ label }) => label ?? []);
    // Sixty letters exceed the limit of 48, so 47 stay and the ellipsis takes the last place.
    // Thread 4 misses the cut of three.
    expect(labels).toEqual(["New thread", `${"A".repeat(47)}…`, "Thread 2", "Untitled thread"]);
    items.find(({ label }) => label === "Thread 2")!.click!();
    expect(actions.openWindow).toHaveBeenCalledWith(`/thread/${threadId(2)}`);
  });

  test("nudges once for each run that begins to wait while no window has the focus", () => {
    const { dock, shell, actions } = appDock();
    const bounces = (...threads: LocalThreadSummary[]) => {
      dock.apply(deriveAppState(threads));
      return shell.bounce.mock.calls.length;
    };
    // The first report only sets what later ones are compared with.
    expect(bounces(asking(1))).toBe(0);
    expect(bounces(asking(1), asking(2))).toBe(1);
    // Thread 2 was waiting in the report before, and a run that no longer waits is no news.
    expect(bounces(asking(2))).toBe(1);
    actions.isWindowFocused.mockReturnValue(true);
    // Thread 3 is new here, so the focus alone holds back the bounce.
    expect(bounces(asking(2), asking(3))).toBe(1);
  });

  function appDock() {
    const shell = { icon() {}, badge: vi.fn(), menu: vi.fn<(items: MenuItem[]) => void>(), bounce: vi.fn() };
    const actions = { openWindow: vi.fn(), isWindowFocused: vi.fn(() => false) };
    return { shell, actions, dock: new AppDock(shell, actions) };
  }
});

describe("following the threads", () => {
  beforeEach(() => void vi.useFakeTimers());
  afterEach(() => void vi.useRealTimers());

  test("reads them once for a burst of changes, and again after what moved meanwhile", async () => {
    const { reads, move, states } = await watched();
    expect(reads()).toBe(1);
    for (let tick = 0; tick < 10; tick++) await move(10);
    // The tenth change came at 90 ms and the clock stands at 100 ms. Its 300 ms end at 390 ms, so
    // 289 more fall one short.
    await vi.advanceTimersByTimeAsync(289);
    expect(reads()).toBe(1);
    await vi.advanceTimersByTimeAsync(1);
    expect([reads(), states.length]).toEqual([2, 2]);
  });

  test("tries again ever later, and at once when something moves", async () => {
    const { read, reads, move } = await watched();
    read.mockRejectedValue(new Error("busy"));
    await move(300);
    // Each pair stops one millisecond before a retry and then reaches it: 1, 2 and 4 seconds after
    // the failure before.
    const waits = [999, 1, 1_999, 1, 3_999, 1];
    const counts = [];
    for (const wait of waits) {
      await vi.advanceTimersByTimeAsync(wait);
      counts.push(reads() - 2);
    }
    expect(counts).toEqual([0, 1, 1, 2, 2, 3]);
    read.mockResolvedValue([]);
    await move(300);
    await vi.advanceTimersByTimeAsync(60_000);
    // Five reads so far and one for the move. The retry due after 8 seconds was cancelled by the
    // move, or there would be a seventh.
    expect(reads()).toBe(6);
  });

  test("subscribes and reads again when the stream ends or does not open, and never after a stop", async () => {
    const { watch, openStream, ports, reads } = await watched();
    openStream.mockRejectedValueOnce(new Error("away"));
    ports[0]!.close();
    await vi.advanceTimersByTimeAsync(2_000);
    // The second opening failed, so no port was added, yet the list was read.
    expect([ports.length, reads()]).toEqual([1, 2]);
    await vi.advanceTimersByTimeAsync(2_000);
    expect([ports.length, reads()]).toEqual([2, 3]);
    watch.stop();
    ports[1]!.close();
    await vi.advanceTimersByTimeAsync(60_000);
    expect([ports.length, reads()]).toEqual([2, 3]);
  });

  async function watched() {
    const ports: Port[] = [];
    const states: AppState[] = [];
    const read = vi.fn(async (): Promise<LocalThreadSummary[]> => [listedThread(1)]);
    const openStream = vi.fn(async (_id: string, _spec: unknown, port: Port) => void ports.push(port));
    const watch = new ThreadWatch({
      controller: { "threads.list": read, openStream },
      channel: createChannel,
      apply: (state) => void states.push(state),
      log() {},
    });
    watch.start();
    // Lets the first read and the opening of the stream settle without moving the clock.
    await vi.advanceTimersByTimeAsync(0);
    return {
      watch,
      openStream,
      ports,
      states,
      reads: () => read.mock.calls.length,
      read,
      async move(thenWait: number) {
        ports.at(-1)!.post({ type: "item", payload: { at: 1, kind: "change" } });
        await vi.advanceTimersByTimeAsync(thenWait);
      },
    };
  }
});

test.each([
  [`thread:${threadId(1)}`, "run", `/thread/${threadId(1)}`],
  [`topic:${threadId(1)}`, "post-7", `/forum/${threadId(1)}#post-7`],
  [null, null, "/notifications"],
])("a notification about %s leads to its page", (subject, anchor, route) => {
  expect(routeForSubject(subject, anchor)).toBe(route);
});
