/*
 * Checks by plain numbers which thread pages stay mounted, how panes share an area and where a
 * dragged tab may land. The mounting tests hand the slots of one look on to the next, together
 * with a map of stamps that the calls share. The drop tests hold a pointer against two fixed pane
 * boxes.
 */
import { describe, expect, test } from "vitest";
import type { TabSelection } from "../tabs/tab-selection.ts";
import { dropZoneAt } from "./drop-zones.ts";
import { retainPaneSlots } from "./pane-slots.ts";
import { minPaneShare, panePosition } from "./split-layout.ts";

describe("thread pages that stay mounted", () => {
  const tabs = ["a", "b", "c", "d", "e", "f"];
  // Each argument is what is on screen at one moment. The stamps must name just the threads that
  // kept a slot, or the map would grow with threads long gone.
  const see = (...shown: string[][]) => {
    const stamps = new Map<string, number>();
    const slots = shown.reduce<string[]>((current, ids) => retainPaneSlots(current, ids, tabs, stamps, 5), []);
    expect([...stamps.keys()].sort()).toEqual([...slots].sort());
    return { slots, stamps };
  };

  test("are the five seen last, each in its place", () => {
    // The second look at "a" makes "b" the oldest when "f" comes as the sixth. The slots follow
    // the order of the tabs, not that of the looks.
    expect(see(["a"], ["b"], ["c"], ["d"], ["a"], ["e"], ["f"]).slots).toEqual(["a", "c", "d", "e", "f"]);
    expect(see(["a"], ["b"], ["c"], ["d"], ["e"], ["f", "a"]).slots).toEqual(["a", "c", "d", "e", "f"]);
  });

  test("are besides those that hold something, until their tabs close", () => {
    const stamps = new Map<string, number>();
    const look = (slots: string[], id: string, open = tabs) =>
      retainPaneSlots(slots, [id], open, stamps, 2, new Set(["a", "b"]));
    const slots = ["a", "b", "c", "d", "e", "a"].reduce<string[]>((before, id) => look(before, id), []);
    expect(slots).toEqual(["a", "b", "d", "e"]);
    // The limit of 2 counts "e" and "f", so "d" goes. "b" stays besides because it is held, while
    // "a" is held too but has lost its tab.
    expect(look(slots, "f", ["b", "d", "e", "f"])).toEqual(["b", "e", "f"]);
  });

  test("lose one whose tab closed, but never one on screen", () => {
    const { slots, stamps } = see(["a"], ["b"], ["c"]);
    expect(retainPaneSlots(slots, ["c"], ["a"], stamps, 5)).toEqual(["a", "c"]);
    expect(retainPaneSlots(["a", "b"], [], ["b"], stamps, 5)).toEqual(["b"]);
  });
});

test("panes in a split have 320 px at least, or half", () => {
  // 320 of 500 px would be 64 percent, which is capped at 50; 320 of 1,280 is 25.
  expect([0, 500, 1_280].map(minPaneShare)).toEqual([50, 50, 25]);
  expect(panePosition(["a"], "a", 30)).toEqual({ left: "0", right: "0" });
  expect(panePosition(["a", "b"], "b", 30)).toEqual({ left: "calc((100% - 4px) * 0.3 + 4px)", right: "0" });
  expect(panePosition(["a", "b"], "c", 30)).toEqual({});
});

describe("where a dragged tab can go", () => {
  const alone: TabSelection = { tabs: ["a", "b", "c"], active: "a", split: null };
  const split: TabSelection = { tabs: ["a", "b", "c"], active: "a", split: ["a", "b"] };
  // In window coordinates, with the line from 700 to 704. Expected zones count from the area's
  // left edge, so pane "b" begins at 704 - 100 = 604.
  const boxes: Record<string, { left: number; width: number }> = {
    a: { left: 100, width: 600 },
    b: { left: 704, width: 196 },
  };
  const zone = (x: number, selection: TabSelection, dragged: string, threadShown = true) =>
    dropZoneAt(x, {
      area: { left: 100, width: 800 },
      selection,
      threadShown,
      dragged,
      paneBox: (id) => boxes[id] ?? null,
    });

  // A lone thread is halved at 100 + 400 = 500, which belongs to the right already.
  test.each([
    ["no thread on screen", 300, { ...alone, active: null }, "a", false, ["whole", 0, 800]],
    ["left of one thread", 499, alone, "b", true, ["left", 0, 400]],
    ["right of one thread", 500, alone, "b", true, ["right", 400, 400]],
    ["the wide left pane", 650, split, "c", true, ["left", 0, 600]],
    ["the narrow right pane", 750, split, "c", true, ["right", 604, 196]],
    ["the line between", 702, split, "c", true, ["right", 604, 196]],
    ["the other pane's thread", 650, split, "b", true, ["left", 0, 600]],
    ["the thread that is there", 650, split, "a", true, null],
    ["a pane that is not found", 300, { ...split, split: ["c", "b"] }, "x", true, ["left", 0, 400]],
  ] as const)("%s", (_, x, selection, dragged, threadShown, expected) => {
    const found = zone(x, selection, dragged, threadShown);
    expect(found && [found.name, found.box.left, found.box.width]).toEqual(expected);
  });
});
