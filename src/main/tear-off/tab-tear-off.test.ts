/*
 * Plays the dragging of a tab out of its window, with fake windows, a cursor that tests set and a
 * clock they move on. The desk stands in for the application: it makes spares, takes in torn-off
 * windows and passes on their closing. A drag goes through started, some moves and ended, whose
 * result says whether the tab now has a window of its own. Painted and booted are called by hand,
 * so a test can let the drag overtake a spare that is not ready.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { FakeWindow } from "#test/fake-window.ts";
import { detachedBounds } from "./geometry.ts";
import { TabTearOff } from "./tab-tear-off.ts";

/**
 * The work area starts below a strip of 25 pixels, so its lower edge is at 1,080.
 */
const SCREEN = { x: 0, y: 25, width: 1_920, height: 1_055 };
const THREAD = "9b2f6a10-0000-4000-8000-00000000000a";
const OVER_SOURCE = { x: 100, y: 100 };
/**
 * The source reaches from 0 to 800 across, so this point is to the right of it.
 */
const OUTSIDE = { x: 1_000, y: 500 };

// Following the cursor, the wait for the next spare and the closing of an unused one all hang on
// timers, which tests advance by hand.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

// The cursor holds a window 140 to the right of and 20 below its corner, so (1,000, 500) gives
// (860, 480). Near the right and bottom the corner would be at (1,760, 980), but it is held at
// 1,920 − 800 = 1,120 and 1,080 − 600 = 480. Half a pixel is rounded up: 500.5 − 140 gives 361.
test.each([
  ["where the cursor holds it", OUTSIDE, { width: 800, height: 600 }, { x: 860, y: 480, width: 800, height: 600 }],
  ["left and top of the screen", { x: 0, y: 0 }, { width: 800, height: 600 }, { x: 0, y: 25, width: 800, height: 600 }],
  [
    "right and bottom",
    { x: 1_900, y: 1_000 },
    { width: 800, height: 600 },
    { x: 1_120, y: 480, width: 800, height: 600 },
  ],
  ["larger than the screen", OUTSIDE, { width: 3_000, height: 2_000 }, SCREEN],
  [
    "between two pixels",
    { x: 500.5, y: 300.4 },
    { width: 800, height: 600 },
    { x: 361, y: 280, width: 800, height: 600 },
  ],
])("a torn-off window stands within the screen: %s", (_name, cursor, size, bounds) => {
  expect(detachedBounds(cursor, size, SCREEN)).toEqual(bounds);
});

/** A desk with one window of two tabs at its left edge. */
function desk({ hidden = false } = {}) {
  const source = new FakeWindow();
  source.area = { x: 0, y: 25, width: 800, height: 600 };
  const windows = [source];
  const spares: FakeWindow[] = [];
  // Holds both the routes that spares are made with and those they are sent to later, in order.
  const routes: string[] = [];
  let cursor = OVER_SOURCE;
  const tearOff = new TabTearOff({
    createSpare(route) {
      const window = new FakeWindow();
      // A closed spare has to be reported, or the tear-off would go on with a window that is gone.
      window.on("closed", () => tearOff.closed(window));
      spares.push(window);
      routes.push(route);
      return window;
    },
    navigate: (_window, route) => void routes.push(route),
    windows: () => windows,
    cursor: () => cursor,
    workArea: () => SCREEN,
    // Only adopted windows join this list; a spare under the cursor is not in it until the drop.
    adopt(window) {
      windows.push(window as FakeWindow);
      if (!hidden) window.show(true);
    },
    hidden,
  });
  source.on("closed", () => tearOff.closed(source));
  return {
    tearOff,
    source,
    windows,
    spares,
    routes,
    // Looks up the newest spare at each call, so a test that needs an earlier one must keep it.
    spare: () => spares.at(-1)!,
    /** Has a spare ready, as when the pointer is over the tabs. */
    ready() {
      tearOff.prepare();
      tearOff.painted(spares.at(-1)!);
      tearOff.booted(spares.at(-1)!);
    },
    // The cursor is set first, so that the 16 ms that follow are enough for the window to react to
    // it.
    move(to: { x: number; y: number }) {
      cursor = to;
      vi.advanceTimersByTime(16);
    },
  };
}

describe("a drag", () => {
  test("out of every window leaves the thread in a window of its own", () => {
    const { tearOff, source, spare, spares, routes, windows, ready, move } = desk();
    ready();
    tearOff.started(source, THREAD, true);
    // The spare is sent to the thread as soon as the drag starts, before the cursor has left the
    // source.
    expect(routes).toEqual(["/new?only", `/thread/${THREAD}?only`]);

    move(OVER_SOURCE);
    expect(spare().visible).toBe(false);
    move(OUTSIDE);
    // Shown without focus while it is dragged; it gets that at the drop.
    expect(spare()).toMatchObject({ visible: true, focused: false, ghost: false });
    expect(spare().area).toEqual({ x: 860, y: 480, width: 800, height: 600 });

    const torn = spare();
    expect(tearOff.ended(source, true)).toBe(true);
    expect(windows).toEqual([source, torn]);
    expect(torn.focused).toBe(true);
    // The next spare is made 1,500 ms after the drop, checked one millisecond to either side.
    vi.advanceTimersByTime(1_499);
    expect(spares).toHaveLength(1);
    vi.advanceTimersByTime(1);
    expect(spares).toHaveLength(2);
  });

  test("back over a window turns the torn-off one into a ghost, and the drop is that window's", () => {
    const { tearOff, source, spare, routes, windows, ready, move } = desk();
    ready();
    tearOff.started(source, THREAD, true);
    move(OUTSIDE);
    move(OVER_SOURCE);
    expect(spare()).toMatchObject({ visible: true, ghost: true });
    // The tab stays with the window under the cursor, so the spare is hidden, is no ghost any more
    // and goes back to the empty route for the next drag.
    expect(tearOff.ended(source, false)).toBe(false);
    expect(spare()).toMatchObject({ visible: false, ghost: false });
    expect(windows).toEqual([source]);
    expect(routes.at(-1)).toBe("/new?only");
  });

  test("that ends before the new window runs shows it with its first frame", () => {
    const { tearOff, source, spare, windows, move } = desk();
    // No spare was prepared, so the drag has to make one, and it can't be shown before it is
    // painted.
    tearOff.started(source, THREAD, true);
    move(OUTSIDE);
    expect(spare().visible).toBe(false);
    const torn = spare();
    expect(tearOff.ended(source, false)).toBe(true);
    // A second drag starts while the first window still waits for its frame. It must get a spare
    // of its own, and each window is adopted when it is painted itself.
    tearOff.started(source, THREAD, true);
    const second = spare();
    expect(tearOff.ended(source, false)).toBe(true);
    expect(windows).toEqual([source]);
    tearOff.painted(torn);
    tearOff.painted(second);
    expect(windows).toEqual([source, torn, second]);
  });

  test("that is faster than the waiting window tells it the thread once it runs", () => {
    const { tearOff, source, spare, routes, windows, move } = desk();
    tearOff.prepare();
    tearOff.painted(spare());
    tearOff.started(source, THREAD, true);
    move(OUTSIDE);
    const torn = spare();
    expect(tearOff.ended(source, false)).toBe(true);
    expect(windows).toEqual([source, torn]);
    // The window is painted and already adopted, but its page does not run yet, so the thread's
    // route is held back until it has booted.
    expect(routes).toEqual(["/new?only"]);
    tearOff.booted(torn);
    // The second call shows that the route is handed over once and not repeated.
    tearOff.booted(torn);
    expect(routes).toEqual(["/new?only", `/thread/${THREAD}?only`]);
  });

  test("of a window's only tab moves nothing", () => {
    const { tearOff, source, spares, move } = desk();
    // False says that the window has no other tab, so no spare is even made.
    tearOff.started(source, THREAD, false);
    move(OUTSIDE);
    expect(tearOff.ended(source, false)).toBe(false);
    expect(spares).toEqual([]);
  });

  test("ends only for the window in which it began", () => {
    const { tearOff, source, ready, move } = desk();
    ready();
    tearOff.started(source, THREAD, true);
    move(OUTSIDE);
    // The refused call leaves the drag running, as the next line shows.
    expect(tearOff.ended(new FakeWindow(), true)).toBe(false);
    expect(tearOff.ended(source, true)).toBe(true);
  });

  test.each(["spare", "source"] as const)("is over when its %s closes", (closing) => {
    const { tearOff, source, spare, ready, move } = desk();
    ready();
    tearOff.started(source, THREAD, true);
    move(OUTSIDE);
    (closing === "spare" ? spare() : source).close();
    // Either the spare was closed itself, or it was hidden because the source went away.
    expect(spare().visible && !spare().destroyed).toBe(false);
    const { area } = spare();
    move({ x: 1_200, y: 700 });
    // Compares the object itself and not its values, so even setting equal bounds again would fail
    // here.
    expect(spare().area).toBe(area);
    expect(tearOff.ended(source, true)).toBe(false);
  });

  test("shows nothing in hidden mode", () => {
    const { tearOff, source, spare, ready, move } = desk({ hidden: true });
    ready();
    tearOff.started(source, THREAD, true);
    move(OUTSIDE);
    // The drop counts as usual, and the window is adopted without being shown.
    expect(tearOff.ended(source, true)).toBe(true);
    expect(spare().visible).toBe(false);
  });
});

test("a spare that nobody uses closes after five minutes", () => {
  const { tearOff, spares, ready } = desk();
  ready();
  vi.advanceTimersByTime(299_000);
  // Asking again restarts the five minutes and keeps the same spare. It is still there 299 seconds
  // later, 598 after it was made, and closes one second after that.
  tearOff.prepare();
  vi.advanceTimersByTime(299_000);
  expect(spares.map(({ destroyed }) => destroyed)).toEqual([false]);
  vi.advanceTimersByTime(1_000);
  expect(spares.map(({ destroyed }) => destroyed)).toEqual([true]);
  // A closed spare is not handed out again; a new one takes its place.
  tearOff.prepare();
  expect(spares).toHaveLength(2);
});
