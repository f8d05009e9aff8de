/*
 * Checks which tab command a key press runs, and to which tab a key leads from a focused one. Each
 * shortcut is written as a string, the key first and then what is held; press() turns it into an
 * event, sends it through the handler, and reports the command with its arguments.
 */
import { afterAll, expect, test, vi } from "vitest";
import { shallowRef } from "vue";
import { tabAfterKey } from "./tab-keys.ts";
import { handleTabShortcut } from "./tab-shortcuts.ts";

/** An element of a page: a terminal is marked as one that keeps its keys. */
class Element extends EventTarget {
  readonly isTerminal: boolean;
  constructor(isTerminal: boolean) {
    super();
    this.isTerminal = isTerminal;
  }
  closest(): Element | null {
    return this.isTerminal ? this : null;
  }
}
vi.stubGlobal("Element", Element);
afterAll(() => vi.unstubAllGlobals());

function press(keys: string, active: string | null = "b") {
  const tabs = {
    selection: shallowRef({ tabs: ["a", "b", "c"], active, split: null }),
    select: vi.fn(),
    close: vi.fn(),
    move: vi.fn(),
    newThread: vi.fn(),
  };
  const [key = "", ...held] = keys.split(" ");
  const event = Object.assign(new Event("keydown", { cancelable: true }), {
    key,
    metaKey: held.includes("cmd"),
    ctrlKey: held.includes("ctrl"),
    altKey: held.includes("alt"),
    shiftKey: held.includes("shift"),
    repeat: held.includes("again"),
    isComposing: held.includes("composing"),
  });
  let handled = false;
  const target = new Element(held.includes("terminal"));
  // The event has a target only once it is dispatched, so the handler is called from a listener on
  // the element.
  target.addEventListener("keydown", () => {
    handled = handleTabShortcut(event as unknown as KeyboardEvent, tabs);
  });
  target.dispatchEvent(event);
  expect(event.defaultPrevented).toBe(handled);
  const { selection: _, ...calls } = tabs;
  const called = Object.entries(calls).flatMap(([name, { mock }]) => mock.calls.map((call) => [name, ...call]));
  // A handled key that calls nothing gives an empty list: with three tabs, "5 cmd" is taken from
  // the page but opens none. That differs from "left alone", where the handler returned false.
  return handled ? called.flat() : "left alone";
}

test.each([
  ["ArrowLeft cmd alt", ["move", "b", 0]],
  ["ArrowRight ctrl alt", ["move", "b", 2]],
  ["ArrowLeft cmd alt shift", "left alone"],
  ["w cmd alt", "left alone"],
  ["W cmd", ["close", "b"]],
  ["w cmd shift", "left alone"],
  ["t ctrl", ["newThread"]],
  ["1 cmd", ["select", "a"]],
  ["5 cmd", []],
  ["9 cmd", ["select", "c"]],
  ["[ cmd shift", ["select", "a"]],
  ["} cmd shift", ["select", "c"]],
  ["] cmd", "left alone"],
  ["w", "left alone"],
  ["w cmd again", "left alone"],
  ["w cmd composing", "left alone"],
  ["w ctrl terminal", "left alone"],
  ["w cmd terminal", ["close", "b"]],
])("%s", (keys, expected) => expect(press(keys)).toEqual(expected));

test("shortcuts without an active tab", () => {
  expect(press("ArrowLeft cmd alt", null)).toBe("left alone");
  expect(press("w cmd", null)).toBe("left alone");
  // With no active tab the position counts as -1, so a step forward gives (-1 + 1 + 3) % 3 = 0,
  // the first tab. From "c" it is (2 + 1 + 3) % 3 = 0 as well.
  expect(press("] cmd shift", null)).toEqual(["select", "a"]);
  expect(press("] cmd shift", "c")).toEqual(["select", "a"]);
});

test.each([
  ["ArrowLeft", "a", "c"],
  ["ArrowRight", "c", "a"],
  ["Home", "c", "a"],
  ["End", "a", "c"],
  ["Enter", "b", "b"],
  [" ", "b", "b"],
  ["x", "a", undefined],
])("%s on the tab %s leads to %s", (key, focused, expected) => {
  expect(tabAfterKey(key, ["a", "b", "c"], focused)).toBe(expected);
});
