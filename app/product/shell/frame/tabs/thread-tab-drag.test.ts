/*
 * Checks the dragging of thread tabs within a window, between two windows and out into a window of
 * its own. openWindow() builds a simulated window from an event target, a selection of tabs and
 * mocked callbacks, and a test can hold more than one. A drag goes from start() through drag
 * events, which share one data object, to end(); the tests then look at whether the source window
 * closed its tab and whether the other one inserted it.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { effectScope, shallowRef } from "vue";
import { selectTab, type TabSelection } from "./tab-selection.ts";
import { type TabDragOptions, type ThreadTabDrag, useThreadTabDrag } from "./thread-tab-drag.ts";

/**
 * Must equal the type the drag code looks for, since some tests fill in the data by hand.
 */
const TYPE = "application/x-tarn-thread-tab";

/** What a drag carries, as the page sees it. */
class Data {
  readonly values = new Map<string, string>();
  dropEffect = "none";
  effectAllowed = "all";
  get types(): string[] {
    return [...this.values.keys()];
  }
  setData(type: string, value: string): void {
    this.values.set(type, value);
  }
  getData(type: string): string {
    return this.values.get(type) ?? "";
  }
}

function dragEvent(type: string, data: Data): DragEvent {
  return Object.assign(new Event(type, { cancelable: true }), { dataTransfer: data }) as unknown as DragEvent;
}

type Window = {
  target: EventTarget;
  drag: ThreadTabDrag;
  tabs: { close: ReturnType<typeof vi.fn>; insert: ReturnType<typeof vi.fn> };
  options: { [Name in "prepare" | "dragStarted" | "dragEnded" | "mayLeave"]: ReturnType<typeof vi.fn> };
};
const scope = { current: effectScope() };

/**
 * The last id becomes the active tab, since the ids are selected in turn. detached is what
 * dragEnded resolves to: whether the tab got a window of its own.
 */
function openWindow(ids: string[], detached = false): Window {
  const target = new EventTarget();
  // Set before the composable runs. A second call replaces the global, so the test with two
  // windows dispatches on the target that each call returned.
  vi.stubGlobal("window", target);
  const selection = shallowRef(ids.reduce(selectTab, { tabs: [], active: null, split: null } as TabSelection));
  const tabs = { selection, close: vi.fn(), insert: vi.fn() };
  const options = {
    prepare: vi.fn(),
    dragStarted: vi.fn(),
    dragEnded: vi.fn(async () => detached),
    mayLeave: vi.fn(async () => true),
  };
  const drag = scope.current.run(() => useThreadTabDrag(tabs, options as TabDragOptions))!;
  return { target, drag, tabs, options };
}

beforeEach(() => {
  // A stopped scope can't run anything again, so each test needs a fresh one.
  scope.current = effectScope();
});
afterEach(() => {
  scope.current.stop();
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

test("a tab dropped in its own window stays its own", async () => {
  const { drag, tabs, options, target } = openWindow(["a", "b"]);
  const data = new Data();
  drag.prepare();
  drag.start(data as unknown as DataTransfer, "a");
  // The drag is known as local at once, but the dragged thread shows only later, hence the wait
  // below.
  expect([drag.dragged.value, drag.isLocal()]).toEqual([null, true]);
  await vi.waitFor(() => expect(drag.dragged.value).toBe("a"));

  target.dispatchEvent(dragEvent("dragover", data));
  expect(drag.incoming.value).toBe(false);
  expect(drag.take(dragEvent("drop", data))).toEqual({ threadId: "a", fromHere: true });
  await drag.end(dragEvent("dragend", data));
  expect(options.prepare).toHaveBeenCalledOnce();
  expect(options.dragStarted).toHaveBeenCalledWith("a", true);
  expect(options.dragEnded).toHaveBeenCalledWith(true);
  expect(tabs.close).not.toHaveBeenCalled();
  expect(drag.active.value).toBe(false);
});

test("the only tab of a window can't be torn off", () => {
  const { drag, options } = openWindow(["a"]);
  drag.prepare();
  drag.start(new Data() as unknown as DataTransfer, "a");
  expect(options.prepare).not.toHaveBeenCalled();
  expect(options.dragStarted).toHaveBeenCalledWith("a", false);
});

test.each(["before", "after"])("a tab that another window takes %s the drag ended leaves this one", async (when) => {
  const from = openWindow(["a", "b"]);
  const to = openWindow(["c", "d"]);
  const data = new Data();
  from.drag.start(data as unknown as DataTransfer, "a");
  to.target.dispatchEvent(dragEvent("dragenter", data));
  const over = dragEvent("dragover", data);
  to.target.dispatchEvent(over);
  expect([to.drag.incoming.value, over.defaultPrevented]).toEqual([true, true]);
  await vi.waitFor(() => expect(to.drag.dragged.value).toBe("a"));

  // dragEnded resolves to false here, so the end alone doesn't close the tab; it goes only once
  // the other window has taken it.
  if (when === "after") await from.drag.end(dragEvent("dragend", data));
  expect(from.tabs.close).not.toHaveBeenCalled();
  to.target.dispatchEvent(dragEvent("drop", data));
  expect(to.tabs.insert).toHaveBeenCalledWith("a", 2);
  expect(to.drag.incoming.value).toBe(false);
  if (when === "before") await from.drag.end(dragEvent("dragend", data));
  // The close is waited for because it need not follow at once, and it must happen exactly once,
  // whichever of drop and end came first.
  await vi.waitFor(() => expect(from.tabs.close).toHaveBeenCalledExactlyOnceWith("a"));
});

test("a tab that got a window of its own leaves this one; a drag that was given up leaves it here", async () => {
  for (const detached of [true, false]) {
    const { drag, tabs, options } = openWindow(["a", "b"], detached);
    const data = new Data();
    drag.start(data as unknown as DataTransfer, "a");
    await drag.end(dragEvent("dragend", data));
    expect(options.dragEnded).toHaveBeenCalledWith(false);
    expect(tabs.close).toHaveBeenCalledTimes(detached ? 1 : 0);
  }
});

test("a tab that the person keeps for what runs in it stays, though another window has its thread", async () => {
  const { drag, tabs, options } = openWindow(["a", "b"], true);
  // The refusal outweighs dragEnded resolving to true, which would otherwise close the tab.
  options.mayLeave.mockResolvedValue(false);
  const data = new Data();
  drag.start(data as unknown as DataTransfer, "a");
  await drag.end(dragEvent("dragend", data));
  expect(options.mayLeave).toHaveBeenCalledExactlyOnceWith("a");
  expect(tabs.close).not.toHaveBeenCalled();
});

test("a drag from another window is over when nothing more is heard of it", () => {
  vi.useFakeTimers();
  const { target, drag } = openWindow(["a"]);
  const data = new Data();
  data.setData(TYPE, "{}");
  target.dispatchEvent(dragEvent("dragenter", data));
  // The dragover at 349 ms restarts the wait, so the drag still counts at 698 ms and is over at
  // 699, 350 ms after that last event.
  vi.advanceTimersByTime(349);
  target.dispatchEvent(dragEvent("dragover", data));
  vi.advanceTimersByTime(349);
  expect(drag.incoming.value).toBe(true);
  vi.advanceTimersByTime(1);
  expect(drag.incoming.value).toBe(false);
});

test.each([
  ["files", "Files", ""],
  ["what does not parse", TYPE, "{"],
  ["what names no thread", TYPE, '{"token":"t"}'],
])("%s is no tab", (_, type, value) => {
  const { target, drag, tabs } = openWindow(["a"]);
  const data = new Data();
  data.setData(type, value);
  // While the drag is over the window only the type decides, so broken data is accepted here too;
  // the value matters at the drop, where nothing is inserted.
  expect(drag.accept(dragEvent("dragover", data))).toBe(type === TYPE);
  target.dispatchEvent(dragEvent("drop", data));
  expect(tabs.insert).not.toHaveBeenCalled();
});
